/*
 * Measures the time since a given moment, in ticks or in whole milliseconds.
 */
#pragma once

#include <algorithm>
#include <chrono>

#include "tuva/datetime.h"

namespace bl::notifications {

using Ticks = std::chrono::duration<std::uint64_t, std::ratio<1, tuva::DateTime::kPerSecond>>;

// Returns 0 if `start` is in the future.
inline Ticks ElapsedSince(tuva::DateTime start) {
    // Ticks are unsigned, so subtracting a later start would wrap around to a huge value; max
    // makes both sides equal instead.
    return Ticks(std::max(tuva::DateTime::Now(), start).ticks() - start.ticks());
}

inline std::uint64_t MillisecondsSince(tuva::DateTime start) {
    // Rounds down: 1.9 ms gives 1.
    return std::chrono::floor<std::chrono::milliseconds>(ElapsedSince(start)).count();
}

}  // namespace bl::notifications
