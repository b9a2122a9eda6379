#pragma once

#include <optional>

#include "winapi/machine/clock.h"

namespace winapi {

// Returns the uptime at which the next waiting thread times out.
std::optional<Ticks100ns> NextDeadline();

}  // namespace winapi
