// Dates and times of the older framework.
#pragma once

#include <span>
#include <vector>

#include "tuva/datetime.h"

namespace ost {

// Units of 10 ns since 0001-01-01.
enum class DateTime : std::uint64_t {};
inline constexpr DateTime kNoTime{0};
inline constexpr DateTime kNever{~std::uint64_t{0}};

// Converts 0 to kNoTime, and Invalid() and times after the year 5846 to kNever.
DateTime DateTimeFromDateTime(tuva::DateTime time);

// The scheduler works in local time.
DateTime ToSchedulerTime(tuva::DateTime utc);
tuva::DateTime FromSchedulerTime(DateTime local);
DateTime LocalNow();

std::int64_t SecondsBetween(DateTime from, DateTime to);
DateTime Shift(DateTime time, std::int64_t seconds);

}  // namespace ost
