#pragma once

#include "tuva/events.h"

namespace tuva {

struct ISystemPowerEvents : IObject {
    static constexpr InterfaceId kIid{0x74E98FB3};
    static constexpr InterfaceId kSubscriptionIid{0x3A264104};
    virtual result_t OnSystemSuspending() = 0;
    virtual result_t OnSystemWakedUp() = 0;
    virtual result_t OnSystemShutdown() = 0;
};
using ISystemPowerSubscription = ISubscriptionTo<ISystemPowerEvents>;

}  // namespace tuva
