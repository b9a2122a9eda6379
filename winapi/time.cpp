/*
 * Answers time queries from the simulated machine's clock and converts between file times,
 * calendar dates, DOS dates and local time. The conversions meet in one unit, ticks of 100
 * nanoseconds since the start of 1601, and `ToCalendar` turns these into a date. The time zone
 * functions take their rules from the clock and work out from them whether daylight time holds
 * now. Calls that can report failure first ask `Enter` or `EnterClosing` for an error and return
 * it before they touch their arguments.
 */
#include "winapi/time.h"

#include <chrono>

#include "kernel.h"
#include "winapi/dos_time.h"

namespace winapi {
namespace {

using Days = std::chrono::sys_days;
// 86,400 seconds of 10,000,000 ticks each.
constexpr std::uint64_t kTicksPerDay = 864'000'000'000;
const Days kEpoch = std::chrono::year{1601} / 1 / 1;

SYSTEMTIME ToCalendar(std::uint64_t ticks) {
    const Days day = kEpoch + std::chrono::days(ticks / kTicksPerDay);
    const std::chrono::year_month_day date(day);
    // Drops the part below a millisecond. A day has 86,400,000 milliseconds, so 32 bits are
    // enough.
    const auto ms = static_cast<DWORD>(ticks % kTicksPerDay / 10'000);
    return {static_cast<WORD>(static_cast<int>(date.year())),
            static_cast<WORD>(static_cast<unsigned>(date.month())),
            static_cast<WORD>(std::chrono::weekday(day).c_encoding()),
            static_cast<WORD>(static_cast<unsigned>(date.day())),
            static_cast<WORD>(ms / 3'600'000),
            static_cast<WORD>(ms / 60'000 % 60),
            static_cast<WORD>(ms / 1000 % 60),
            static_cast<WORD>(ms % 1000)};
}

// Returns the local time at which the clock changes. `rule` gives the month, week, weekday, hour and minute.
std::uint64_t Transition(const SYSTEMTIME& rule, WORD year) {
    using namespace std::chrono;
    const weekday day(rule.wDayOfWeek);
    const auto month = std::chrono::year(year) / rule.wMonth;
    // Week 5 stands for the last such weekday, even in a month with only four: Sunday in week 5 of
    // March 2024 is the 31st.
    const Days date = rule.wDay >= 5 ? Days(month / day[last]) : Days(month / day[rule.wDay]);
    const std::uint64_t minutes = rule.wHour * 60u + rule.wMinute;
    return static_cast<std::uint64_t>((date - kEpoch).count()) * kTicksPerDay + minutes * 600'000'000;
}

// The rules give the change to daylight time in standard time and the change back in daylight
// time, so each is compared with its own reading of `utc`. A bias is the number of minutes from
// local time to UTC: with a `Bias` of -60 and a `DaylightBias` of -60, the readings are one and
// two hours ahead.
bool IsDaylight(const TIME_ZONE_INFORMATION& zone, std::uint64_t utc) {
    constexpr std::int64_t kMinute = 600'000'000;
    const std::uint64_t standard = utc - (zone.Bias + zone.StandardBias) * kMinute;
    const std::uint64_t daylight = utc - (zone.Bias + zone.DaylightBias) * kMinute;
    const WORD year = ToCalendar(standard).wYear;
    const std::uint64_t toDaylight = Transition(zone.DaylightDate, year);
    const std::uint64_t toStandard = Transition(zone.StandardDate, year);
    // Daylight time lies within one year here, as in the north.
    if (toDaylight < toStandard) return standard >= toDaylight && daylight < toStandard;
    // In the south it spans the turn of the year, so either end of the year counts.
    return standard >= toDaylight || daylight < toStandard;
}

// A month of 0 marks a zone that doesn't change its clock. `Transition` must not be called for it,
// as it would build an invalid date.
bool HasRules(const TIME_ZONE_INFORMATION& zone) {
    return zone.StandardDate.wMonth && zone.DaylightDate.wMonth;
}

}  // namespace

void GetSystemTimeAsFileTime(FILETIME* time) {
    // The function returns nothing, so an error from here can't be reported and is ignored.
    EnterClosing(__func__);
    *time = ToFileTime(Parts().clock.Now());
}

DWORD GetTickCount() {
    Enter(__func__);
    // 10,000 ticks make a millisecond. The cast wraps to 0 after 2^32 milliseconds, about 49.7
    // days.
    return static_cast<DWORD>(Parts().clock.Uptime().count() / 10'000);
}

ULONGLONG GetTickCount64() {
    Enter(__func__);
    return Parts().clock.Uptime().count() / 10'000;
}

BOOL QueryUnbiasedInterruptTime(ULONGLONG* time) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *time = Parts().clock.Uptime().count();
    return TRUE;
}

void Sleep(DWORD milliseconds) {
    Enter(__func__);
    auto& parts = Parts();
    const auto timeout = Timeout(milliseconds);
    // The thread that moves the clock can't wait for it.
    if (timeout && parts.clock.mode() == ClockMode::Held && parts.maker == std::this_thread::get_id())
        return parts.clock.Advance(*timeout);
    std::unique_lock lock(parts.scheduler.mutex());
    // The condition is never true, so nothing but the timeout ends the wait.
    parts.scheduler.WaitUntil(lock, timeout, [] { return false; });
}

BOOL SystemTimeToFileTime(const SYSTEMTIME* calendar, FILETIME* time) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const std::chrono::year_month_day date{std::chrono::year(calendar->wYear),
                                           std::chrono::month(calendar->wMonth),
                                           std::chrono::day(calendar->wDay)};
    // Must come before the conversion to days, which has no meaningful result for a date such as
    // 30 February. The weekday isn't checked or used.
    const bool valid = date.ok() && calendar->wYear >= 1601 && calendar->wYear <= 30827 &&
                       calendar->wHour < 24 && calendar->wMinute < 60 && calendar->wSecond < 60 &&
                       calendar->wMilliseconds < 1000;
    if (!valid) return Fail(ERROR_INVALID_PARAMETER);
    // The `ull` makes the sum 64 bits wide, as the later product with 10,000 needs: a day's last
    // millisecond gives 863,999,990,000 ticks.
    const std::uint64_t ms = ((calendar->wHour * 60ull + calendar->wMinute) * 60 + calendar->wSecond) * 1000 +
                             calendar->wMilliseconds;
    *time =
        ToFileTime(static_cast<std::uint64_t>((Days(date) - kEpoch).count()) * kTicksPerDay + ms * 10'000);
    return TRUE;
}

BOOL FileTimeToSystemTime(const FILETIME* time, SYSTEMTIME* calendar) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    // File times with the top bit set are refused, which also keeps the year within what a date
    // can hold.
    if (Ticks(*time) >> 63) return Fail(ERROR_INVALID_PARAMETER);
    *calendar = ToCalendar(Ticks(*time));
    return TRUE;
}

BOOL FileTimeToLocalFileTime(const FILETIME* time, FILETIME* local) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // Uses the current bias, whatever the date.
    const TIME_ZONE_INFORMATION zone = Parts().clock.Zone();
    // Subtracted because it leads from local time to UTC: -60 moves the result one hour ahead.
    // Without rules for a change, the base bias counts alone.
    std::int64_t bias = zone.Bias;
    if (HasRules(zone)) bias += IsDaylight(zone, Parts().clock.Now()) ? zone.DaylightBias : zone.StandardBias;
    *local = ToFileTime(Ticks(*time) - bias * 600'000'000);
    return TRUE;
}

BOOL FileTimeToDosDateTime(const FILETIME* time, WORD* date, WORD* timeOfDay) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (Ticks(*time) >> 63) return Fail(ERROR_INVALID_PARAMETER);
    const SYSTEMTIME at = ToCalendar(Ticks(*time));
    // The year has seven bits counted from 1980, so 2107 is the last that fits. For 15 March 2024
    // the date is 44 << 9 | 3 << 5 | 15 = 0x586F. Seconds are halved to fit five bits, so odd ones
    // are rounded down.
    if (at.wYear < 1980 || at.wYear > 2107) return Fail(ERROR_INVALID_PARAMETER);
    *date = static_cast<WORD>((at.wYear - 1980) << 9 | at.wMonth << 5 | at.wDay);
    *timeOfDay = static_cast<WORD>(at.wHour << 11 | at.wMinute << 5 | at.wSecond / 2);
    return TRUE;
}

DWORD GetTimeZoneInformation(TIME_ZONE_INFORMATION* zone) {
    // Failure needs a value of its own, because 0 is the valid answer TIME_ZONE_ID_UNKNOWN.
    if (const DWORD error = Enter(__func__)) return Fail(error, 0xFFFFFFFFu);
    *zone = Parts().clock.Zone();
    if (!HasRules(*zone)) return TIME_ZONE_ID_UNKNOWN;
    return IsDaylight(*zone, Parts().clock.Now()) ? TIME_ZONE_ID_DAYLIGHT : TIME_ZONE_ID_STANDARD;
}

// Ignores the year and the given zone: the answer is the clock's current zone for any year.
BOOL GetTimeZoneInformationForYear(WORD, DYNAMIC_TIME_ZONE_INFORMATION*, TIME_ZONE_INFORMATION* zone) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    *zone = Parts().clock.Zone();
    return TRUE;
}

}  // namespace winapi
