// Newer Windows versions list Wi-Fi networks only for programs that may use the location.
#pragma once

#include "tuva/events.h"

namespace bl::wifi {

enum class WlanLimitationReason : std::uint32_t {
    None = 0,
    LocationDisabled = 1,  // by policy or denied consent
    WlanProhibited = 2,    // the host refuses to list the networks
};

struct IWlanAccessLimitation : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF20176C0};
    virtual tuva::result_t GetLimitationReason(WlanLimitationReason& reason) = 0;
};

// New subscribers don't get the current reason. Unsubscribe returns 1 while a call to the sink is running.
struct IWlanAccessLimitationEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB7B2EDB7};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xF12617B0};
    virtual tuva::result_t OnFunctionalityLimitationReasonChanged(WlanLimitationReason reason) = 0;
};
using IWlanAccessLimitationEventsSubscription = tuva::ISubscriptionTo<IWlanAccessLimitationEvents>;

}  // namespace bl::wifi
