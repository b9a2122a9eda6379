// Constants that only this folder uses.
#pragma once

#include <array>
#include <chrono>

#include "bl/notifications/state_converter.h"

namespace bl::notifications {

// States that aren't listed raise no balloon.
inline constexpr std::array<product_platform::StateNotification, 0> kStateNotifications{};

// Limit for each queue. Beyond it, balloons are merged, or the oldest is dropped.
inline constexpr std::size_t kMaximumBalloons = 100;

// After a silent update. Only counts time while the product runs.
inline constexpr std::chrono::hours kSilentPeriod{1};

}  // namespace bl::notifications
