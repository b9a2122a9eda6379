#include "ostrel/date_time.h"

#include <algorithm>

namespace ost {
namespace {

constexpr std::uint64_t kEpoch = 0x701CE1722770000;  // 1601-01-01 in units of 100 ns
constexpr std::uint64_t kUnitsPerSecond = 100'000'000;

std::uint64_t Units(DateTime time) {
    return static_cast<std::uint64_t>(time);
}

// The latest time that these units can represent, in the year 5846.
constexpr tuva::DateTime kLast(~std::uint64_t{0} / 10 - kEpoch);

// Returns how many seconds the local time is ahead of UTC.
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
    if (time.ticks() == 0) return kNoTime;
    return time > kLast ? kNever : DateTime{(time.ticks() + kEpoch) * 10};
}

DateTime ToSchedulerTime(tuva::DateTime utc) {
    if (utc.ticks() == 0 || utc > kLast) return DateTimeFromDateTime(utc);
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
    // The time from now to kNever doesn't fit into a signed number of units.
    if (to < from) return -SecondsBetween(to, from);
    return static_cast<std::int64_t>((Units(to) - Units(from)) / kUnitsPerSecond);
}

DateTime Shift(DateTime time, std::int64_t seconds) {
    const auto left = static_cast<std::int64_t>((Units(kNever) - Units(time)) / kUnitsPerSecond);
    return seconds > left ? kNever : DateTime{Units(time) + seconds * kUnitsPerSecond};
}

}  // namespace ost
