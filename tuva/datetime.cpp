#include "tuva/datetime.h"

#include <cstdio>
#include <span>

#include "tuva/text.h"
#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/modules.h"
#include "winapi/system.h"
#include "winapi/time.h"

namespace tuva {
namespace {

constexpr std::int64_t kTicksPerMinute = 600'000'000;

using YearQuery = winapi::BOOL(winapi::WORD, winapi::DYNAMIC_TIME_ZONE_INFORMATION*,
                               winapi::TIME_ZONE_INFORMATION*);

// Returns null before Windows 6.0 with Service Pack 1, which introduced the function.
YearQuery* FindYearQuery() {
    using namespace winapi;
    const OSVERSIONINFOEXW vista{.dwOSVersionInfoSize = sizeof(vista),
                                 .dwMajorVersion = 6,
                                 .dwMinorVersion = 0,
                                 .wServicePackMajor = 1};
    DWORD types = 0;
    ULONGLONG conditions = 0;
    for (const DWORD type : {VER_MAJORVERSION, VER_MINORVERSION, VER_SERVICEPACKMAJOR}) {
        types |= type;
        conditions = VerSetConditionMask(conditions, type, VER_GREATER_EQUAL);
    }
    if (!VerifyVersionInfoW(&vista, types, conditions)) return nullptr;
    HMODULE kernel;
    if (!GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT, u"kernel32.dll", &kernel))
        return nullptr;
    return reinterpret_cast<YearQuery*>(GetProcAddress(kernel, "GetTimeZoneInformationForYear"));
}

bool IsLeap(int year) {
    return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

int DaysInMonth(int month, int year) {
    constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return kDays[month - 1] + (month == 2 && IsLeap(year));
}

winapi::WORD WeekdayOf(const winapi::SYSTEMTIME& day) {
    return datetime::ToSystemTime(datetime::FromSystemTime(day)).wDayOfWeek;
}

// Returns the local time at which a rule (month, weekday, week of the month, hour) changes the clock.
DateTime Transition(const winapi::SYSTEMTIME& rule, std::uint16_t year) {
    winapi::SYSTEMTIME day{.wYear = year, .wMonth = rule.wMonth, .wDay = 1, .wHour = rule.wHour};
    if (rule.wDay >= 5) {  // the last such weekday of the month
        day.wDay = static_cast<winapi::WORD>(DaysInMonth(rule.wMonth, year));
        day.wDay -= (WeekdayOf(day) + 7 - rule.wDayOfWeek) % 7;
    } else {
        day.wDay += (rule.wDayOfWeek + 7 - WeekdayOf(day)) % 7 + 7 * (rule.wDay - 1);
    }
    return datetime::FromSystemTime(day);
}

// Doesn't allocate memory, because traces use this function.
std::string_view WriteIso8601(const winapi::SYSTEMTIME& t, std::span<char> text) {
    const int length = std::snprintf(text.data(), text.size(), "%04u-%02u-%02uT%02u:%02u:%02u.%03u", t.wYear,
                                     t.wMonth, t.wDay, t.wHour, t.wMinute, t.wSecond, t.wMilliseconds);
    return {text.data(), static_cast<std::size_t>(length)};
}

DateTime Shift(DateTime time, std::int64_t minutes) {
    return DateTime(time.ticks() + minutes * kTicksPerMinute);
}

}  // namespace

DateTime DateTime::Now() {
    winapi::FILETIME now;
    winapi::GetSystemTimeAsFileTime(&now);
    return DateTime(winapi::Ticks(now));
}

DateTime DateTime::FromEpochSeconds(std::int64_t seconds) {
    constexpr std::int64_t kLimit = 922337203685;
    if (seconds < -kLimit || seconds > kLimit)
        throw datetime::TimeSystemError(eInvalidArgument, u"Invalid timestamp: epoch");
    return DateTime((static_cast<std::uint64_t>(seconds) + kUnixEpoch / kPerSecond) * kPerSecond);
}

namespace datetime {

DateTime FromSystemTime(const winapi::SYSTEMTIME& fields) {
    winapi::FILETIME time;
    if (winapi::SystemTimeToFileTime(&fields, &time)) return DateTime(winapi::Ticks(time));
    const result_t result = windows::ResultCodeFromLastError();
    char text[48];
    std::snprintf(text, sizeof(text), "%04u-%02u-%02u %02u:%02u:%02u.%03u", fields.wYear, fields.wMonth,
                  fields.wDay, fields.wHour, fields.wMinute, fields.wSecond, fields.wMilliseconds);
    throw TimeSystemError(result) << "Cannot convert system time to file time: " << text;
}

winapi::SYSTEMTIME ToSystemTime(DateTime time) {
    const winapi::FILETIME ticks = winapi::ToFileTime(time.ticks());
    winapi::SYSTEMTIME fields;
    if (winapi::FileTimeToSystemTime(&ticks, &fields)) return fields;
    throw TimeSystemError(windows::ResultCodeFromLastError())
        << "Cannot convert a file time to system time format: " << time.ticks();
}

string8_t FormatIso8601(const winapi::SYSTEMTIME& time) {
    char text[48];
    return string8_t(WriteIso8601(time, text));
}

std::uint32_t GetTimeZoneInfoForYear(std::uint16_t year, winapi::TIME_ZONE_INFORMATION& zone) {
    using namespace winapi;
    static PerProcess<YearQuery*> queries;
    if (YearQuery* const query = queries.Get(FindYearQuery); query && query(year, nullptr, &zone))
        return zone.StandardDate.wMonth && zone.DaylightDate.wMonth ? TIME_ZONE_ID_DAYLIGHT
                                                                    : TIME_ZONE_ID_UNKNOWN;
    constexpr std::uint32_t kFailure = 0xFFFFFFFF;
    if (const DWORD answer = GetTimeZoneInformation(&zone); answer != kFailure) return answer;

    FILETIME now, local;
    GetSystemTimeAsFileTime(&now);
    if (!FileTimeToLocalFileTime(&now, &local)) return kFailure;
    zone = {.Bias =
                static_cast<LONG>(static_cast<std::int64_t>(Ticks(now) - Ticks(local)) / kTicksPerMinute)};
    return TIME_ZONE_ID_UNKNOWN;
}

std::int64_t GetUtcBias(DateTime time, std::uint16_t year, bool isUtc, bool& daylight) {
    winapi::TIME_ZONE_INFORMATION zone;
    const std::uint32_t rules = GetTimeZoneInfoForYear(year, zone);
    if (rules > winapi::TIME_ZONE_ID_DAYLIGHT)
        throw TimeSystemError(windows::ResultCodeFromLastError(), u"Cannot get timezone information");
    const std::int64_t bias = zone.Bias;
    if (rules == winapi::TIME_ZONE_ID_UNKNOWN || !daylight) {
        daylight = false;
        return bias;
    }
    DateTime toStandard = Transition(zone.StandardDate, year);
    DateTime toDaylight = Transition(zone.DaylightDate, year);
    if (isUtc) {
        toStandard = Shift(toStandard, bias + zone.DaylightBias);
        toDaylight = Shift(toDaylight, bias + zone.StandardBias);
    }
    daylight = toDaylight < toStandard ? toDaylight <= time && time < toStandard
                                       : time >= toDaylight || time < toStandard;
    return bias + (daylight ? zone.DaylightBias : zone.StandardBias);
}

winapi::SYSTEMTIME UtcToLocalSystemTime(DateTime time, bool& daylight) {
    daylight = true;
    const std::int64_t bias = GetUtcBias(time, ToSystemTime(time).wYear, true, daylight);
    return ToSystemTime(Shift(time, -bias));
}

LocalTimeFields ToLocalTime(DateTime time) {
    bool daylight;
    const winapi::SYSTEMTIME local = UtcToLocalSystemTime(time, daylight);
    int dayOfYear = local.wDay - 1;
    for (int month = 1; month < local.wMonth; ++month) dayOfYear += DaysInMonth(month, local.wYear);
    return {local.wYear,         static_cast<std::uint16_t>(local.wMonth - 1),
            local.wDay,          local.wHour,
            local.wMinute,       local.wSecond,
            local.wMilliseconds, static_cast<std::uint16_t>(dayOfYear),
            local.wDayOfWeek,    daylight};
}

}  // namespace datetime

namespace trace {

TraceStream& operator<<(TraceStream& out, const DateTime& time) {
    const winapi::FILETIME ticks = winapi::ToFileTime(time.ticks());
    winapi::SYSTEMTIME t;
    if (!time.IsValid() || !winapi::FileTimeToSystemTime(&ticks, &t))
        return out << "invalid(" << time.ticks() << ")";
    char text[48];
    return out << WriteIso8601(t, text) << "Z";
}

}  // namespace trace
}  // namespace tuva
