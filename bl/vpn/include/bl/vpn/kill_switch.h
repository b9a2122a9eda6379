// The kill switch: blocks Internet traffic while a lost tunnel is being restored.
#pragma once

#include "tuva/events.h"

namespace vesp {

struct IVpnTrafficLeakPreventionState : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC43DC70E};
    virtual tuva::result_t IsInternetBlocked() = 0;  // 1: no, or not because of a lost tunnel
};

struct IVpnTrafficLeakPreventionSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x062575C0};
    // Returns 0x80000061 without the feature "KillSwitch". A tunnel with the other setting is rebuilt in the
    // background. If it was lost, this may have to wait until the tunnel or the network is back.
    virtual tuva::result_t SetEnabled(bool enabled) = 0;
    virtual tuva::result_t IsEnabled() = 0;  // 1: no, or the feature is missing
};

// Reports every change in order.
struct IVpnTrafficLeakPreventionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFC93232E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x0FD75D7F};
    virtual tuva::result_t OnInternetTrafficBlocked(bool blocked) = 0;
};

}  // namespace vesp
