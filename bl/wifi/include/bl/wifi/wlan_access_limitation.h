// Newer systems tell of Wi-Fi networks only to who may know where the machine is.
#pragma once

#include "tuva/events.h"

namespace bl::wifi {

enum class WlanLimitationReason : std::uint32_t {
    None = 0,
    LocationDisabled = 1,  // by policy, or for want of consent
    WlanProhibited = 2,    // the host refuses to list the networks
};

struct IWlanAccessLimitation : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF20176C0};
    virtual tuva::result_t GetLimitationReason(WlanLimitationReason& reason) = 0;
};

// A new subscriber is told nothing. Unsubscribe answers 1 while a call of the sink has not returned.
struct IWlanAccessLimitationEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB7B2EDB7};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xF12617B0};
    virtual tuva::result_t OnFunctionalityLimitationReasonChanged(WlanLimitationReason reason) = 0;
};
using IWlanAccessLimitationEventsSubscription = tuva::ISubscriptionTo<IWlanAccessLimitationEvents>;

}  // namespace bl::wifi
