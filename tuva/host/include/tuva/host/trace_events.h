// Events of the host's trace channels and performance traces.
#pragma once

#include <array>

#include "tuva/events.h"

namespace tuva {

// `channel` tells which channel changed, so a listener interested in one has to compare it, for
// example with FileChannel.
struct ITraceChannelEvents : IObject {
    static constexpr InterfaceId kIid{0x65B1CD76};
    static constexpr InterfaceId kSubscriptionIid{0x6D7DDEA4};
    virtual result_t OnChannelEnabled(std::uint32_t channel) = 0;
    virtual result_t OnChannelDisabled(std::uint32_t channel) = 0;
};

using PerfmonSettings = std::array<std::uint32_t, 4>;  // [0] != 0: traces are on

// The events below report changes, so read the settings once for the state at the start: {1, 0, 0,
// 0} means on, {0, 5, 5, 5} off.
struct IPerfmonLogic : IObject {
    static constexpr InterfaceId kIid{0xB7433BE6};
    virtual result_t GetSettings(PerfmonSettings& settings) = 0;
};

struct IPerformanceTracesEvents : IObject {
    static constexpr InterfaceId kIid{0xE8422FF1};
    static constexpr InterfaceId kSubscriptionIid{0x6A1A922F};
    virtual result_t OnPerformanceTracesEnabled() = 0;
    virtual result_t OnPerformanceTracesDisabled() = 0;
};

}  // namespace tuva

namespace product_platform::traces::channel_id {

// 2 isn't used, so don't treat these numbers as a range.
inline constexpr std::uint32_t FileChannel = 1;
inline constexpr std::uint32_t DriversFileChannel = 3;

}  // namespace product_platform::traces::channel_id
