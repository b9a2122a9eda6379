// Services of the host around loading, stopping, traces and the environment.
#pragma once

#include <span>

#include "tuva/service_locator.h"

namespace tuva {

struct IEnvironment : IObject {
    static constexpr InterfaceId kIid{0x6DD4BCBB};
    // Replaces every %Name%; unknown names stay.
    virtual result_t ExpandEnvironmentVars(std::u16string_view text, string16_t& expanded) = 0;
};

struct IServiceLocatorRegistry : IObject {
    static constexpr InterfaceId kIid{0xD7AFC705};
    virtual result_t RegisterLocator(IServiceLocator* locator) = 0;
    // Returns when no other thread is inside the locator.
    virtual result_t UnregisterLocator(IServiceLocator* locator) = 0;
};

struct IGarbageCollector : IObject {
    static constexpr InterfaceId kIid{0x4E2020FD};
    virtual result_t Collect() = 0;
};
struct IUnusedServiceCollector : IObject {
    static constexpr InterfaceId kIid{0x039B13C3};
    virtual result_t FreeUnusedServices() = 0;
};

struct IGlobalObject : IObject {
    static constexpr InterfaceId kIid{0xA96F285B};
};
struct IGlobalRegistry : IObject {
    static constexpr InterfaceId kIid{0x3E301F74};
    virtual result_t Register(IGlobalObject* object) = 0;
    virtual result_t Unregister(IGlobalObject* object) = 0;
};

struct ITraceControl : IObject {
    static constexpr InterfaceId kIid{0x84B9F702};
    virtual result_t EnableChannel(std::uint32_t channel, std::uint32_t level) = 0;
    virtual result_t DisableChannel(std::uint32_t channel) = 0;
    virtual result_t GetChannelState(std::uint32_t channel, std::uint32_t& level, bool& enabled) = 0;
    virtual result_t FlushTraces() = 0;
};
// False without the service, too.
bool IsTracingEnabledForAny(IServiceLocator& locator, std::span<const std::uint32_t> channels);

struct IServiceControl : IObject {
    static constexpr InterfaceId kIid{0x25AD8470};
    virtual result_t SetAutoStartMode(bool automatic) = 0;
    virtual result_t GetRunMode(std::uint32_t& mode) = 0;  // 0: as a service
    virtual result_t ReportStopPending() = 0;
    virtual result_t StopService() = 0;  // only asks for it: the host stops on a thread of its own
};

}  // namespace tuva
