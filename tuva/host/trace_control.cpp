/*
 * Tells whether at least one of several trace channels is enabled.
 */
#include "tuva/host/trace_control.h"

#include <algorithm>

namespace tuva {

// Returns false if there is no ITraceControl or the list is empty. A channel whose state can't be
// read counts as disabled.
bool IsTracingEnabledForAny(IServiceLocator& locator, std::span<const std::uint32_t> channels) {
    const auto control = TryGet<ITraceControl>(locator);
    return control && std::ranges::any_of(channels, [&](std::uint32_t channel) {
               std::uint32_t level = 0;
               bool enabled = false;
               return Succeeded(control->GetChannelState(channel, level, enabled)) && enabled;
           });
}

}  // namespace tuva
