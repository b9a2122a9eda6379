// The partner's suite comes and goes.
#pragma once

#include "bl/partner/hux_facade.h"
#include "tuva/events.h"

namespace vesp {

// Told one after the other and outside of locks: a handler may ask for the facade.
struct IHuxVespFacadeConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7E3463EC};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x66273B7E};
    virtual tuva::result_t OnFacadeConnected(IHuxFacade* facade) = 0;
    // Also at the product's stop. The facade answers 0x80000063 by now.
    virtual tuva::result_t OnFacadeDisconnected() = 0;
};

}  // namespace vesp
