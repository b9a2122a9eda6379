#pragma once

#include <optional>

#include "winapi/machine/clock.h"

namespace winapi {

// The uptime at which the next thread goes on because it has waited long enough.
std::optional<Ticks100ns> NextDeadline();

}  // namespace winapi
