// Events for the connection to the partner suite.
#pragma once

#include "bl/partner/hux_facade.h"
#include "tuva/events.h"

namespace vesp {

// Fired one after another, outside of locks, so handlers may request the facade.
struct IHuxVespFacadeConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7E3463EC};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x66273B7E};
    virtual tuva::result_t OnFacadeConnected(IHuxFacade* facade) = 0;
    // Also fired when the product stops. The facade already returns 0x80000063.
    virtual tuva::result_t OnFacadeDisconnected() = 0;
};

}  // namespace vesp
