/*
 * Declares how traces are controlled at run time: by channel and level, by level alone for
 * drivers, and by rotation. IsTracingEnabledForAny finds its service through the locator, and
 * listeners learn through an event that traces were enabled.
 */
#pragma once

#include <span>

#include "tuva/events.h"
#include "tuva/service_locator.h"

namespace tuva {

struct ITraceControl : IObject {
    static constexpr InterfaceId kIid{0x84B9F702};
    virtual result_t EnableChannel(std::uint32_t channel, std::uint32_t level) = 0;
    virtual result_t DisableChannel(std::uint32_t channel) = 0;
    // Level and enabled flag are separate outputs, so a level alone doesn't show that the channel
    // is on.
    virtual result_t GetChannelState(std::uint32_t channel, std::uint32_t& level, bool& enabled) = 0;
    virtual result_t FlushTraces() = 0;
};

struct IDriversTraceControl : IObject {
    static constexpr InterfaceId kIid{0x90838D5B};
    virtual result_t SetDriversTraceLevel(std::uint32_t level) = 0;
};
struct IRotateTraceControl : IObject {
    static constexpr InterfaceId kIid{0x8EA28B00};
    virtual result_t SetRotation(std::uint32_t first, std::uint32_t second) = 0;
};

// Also returns false if the service is missing.
bool IsTracingEnabledForAny(IServiceLocator& locator, std::span<const std::uint32_t> channels);

struct IHostTracesEnabledEvent : IObject {
    static constexpr InterfaceId kIid{0x431E8ACE};
    static constexpr InterfaceId kSubscriptionIid{0x495457A7};
    virtual result_t OnTracesEnabled() = 0;
};
using IHostTracesEnabledSubscription = ISubscriptionTo<IHostTracesEnabledEvent>;

}  // namespace tuva
