// Values that nothing outside depends on.
#pragma once

#include <array>
#include <chrono>

#include "bl/notifications/state_converter.h"

namespace bl::notifications {

// A state without a row raises no balloon.
inline constexpr std::array<product_platform::StateNotification, 0> kStateNotifications{};

// In one queue; more are merged or push the oldest out.
inline constexpr std::size_t kMaximumBalloons = 100;

// After a silent update. Only time counts in which the product runs.
inline constexpr std::chrono::hours kSilentPeriod{1};

}  // namespace bl::notifications
