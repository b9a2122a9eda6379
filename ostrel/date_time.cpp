#include "ostrel/date_time.h"

#include <algorithm>

namespace ost {
namespace {

constexpr std::uint64_t kEpoch = 0x701CE1722770000;  // 1601-01-01 in units of 100 ns
constexpr std::int64_t kUnitsPerSecond = 100'000'000;

std::uint64_t Units(DateTime time) {
    return static_cast<std::uint64_t>(time);
}

// Seconds that the local clock is ahead.
std::int64_t ZoneShift(tuva::DateTime utc) {
    bool daylight;
    const tuva::DateTime local =
        tuva::datetime::FromSystemTime(tuva::datetime::UtcToLocalSystemTime(utc, daylight));
    constexpr auto kPerSecond = static_cast<std::int64_t>(tuva::DateTime::kPerSecond);
    return static_cast<std::int64_t>(local.ticks()) / kPerSecond -
           static_cast<std::int64_t>(utc.ticks()) / kPerSecond;
}

tuva::DateTime Later(tuva::DateTime time, std::int64_t seconds) {
    return tuva::DateTime(time.ticks() + seconds * tuva::DateTime::kPerSecond);
}

}  // namespace

DateTime DateTimeFromDateTime(tuva::DateTime time) {
    if (time.ticks() == 0 || !time.IsValid()) return DateTime{time.ticks()};
    return DateTime{(time.ticks() + kEpoch) * 10};
}

std::vector<DateTime> DateTimesFromDateTimes(std::span<const tuva::DateTime> times) {
    std::vector<DateTime> converted(times.size());
    std::transform(times.begin(), times.end(), converted.begin(), DateTimeFromDateTime);
    return converted;
}

DateTime ToSchedulerTime(tuva::DateTime utc) {
    if (utc.ticks() == 0 || !utc.IsValid()) return DateTime{utc.ticks()};
    return DateTimeFromDateTime(Later(utc, ZoneShift(utc)));
}

tuva::DateTime FromSchedulerTime(DateTime local) {
    if (local == kNoTime || local == kNever) return tuva::DateTime(Units(local));
    const tuva::DateTime time(Units(local) / 10 - kEpoch);
    return Later(time, -ZoneShift(time));
}

DateTime LocalNow() {
    return ToSchedulerTime(tuva::DateTime::Now());
}

std::int64_t SecondsBetween(DateTime from, DateTime to) {
    return static_cast<std::int64_t>(Units(to) - Units(from)) / kUnitsPerSecond;
}

DateTime Shift(DateTime time, std::int64_t seconds) {
    return DateTime{Units(time) + seconds * kUnitsPerSecond};
}

}  // namespace ost
