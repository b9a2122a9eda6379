// The kill switch: while a lost tunnel is being restored, no traffic goes around it.
#pragma once

#include "tuva/events.h"

namespace vesp {

struct IVpnTrafficLeakPreventionState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC43DC70E};
    virtual tuva::result_t IsInternetBlocked() = 0;  // 1: no
};

struct IVpnTrafficLeakPreventionSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x062575C0};
    // 0x80000061 without the feature "KillSwitch". A tunnel that there is gets rebuilt, but
    // a lost one not before there is a network.
    virtual tuva::result_t SetEnabled(bool enabled) = 0;
    virtual tuva::result_t IsEnabled() = 0;  // 1: no, also without the feature
};

// Every change, in their order.
struct IVpnTrafficLeakPreventionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFC93232E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x0FD75D7F};
    virtual tuva::result_t OnInternetTrafficBlocked(bool blocked) = 0;
};

}  // namespace vesp
