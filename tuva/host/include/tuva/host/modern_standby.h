// Events for modern standby: the screen is off, and programs are suspended.
#pragma once

#include "tuva/events.h"

namespace tuva {

struct IModernStandbyEvents : IObject {
    static constexpr InterfaceId kIid{0xB5B78E26};
    static constexpr InterfaceId kSubscriptionIid{0x07B5CA38};
    virtual result_t OnStandbyEntered() = 0;
    virtual result_t OnStandbyLeft() = 0;
};

}  // namespace tuva
