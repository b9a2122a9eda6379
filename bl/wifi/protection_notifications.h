// Balloons and questions of Wi-Fi protection.
#pragma once

#include "bl/notifications/questions.h"
#include "network_settings.h"
#include "tuva/service_locator.h"

namespace bl::wifi {

// Functions throw if the balloon can't be published.
struct IWiFiProtectionNotifications : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x291DCD69};
    using Name = const tuva::string16_t&;
    virtual void NotifyInsecureNetworkConnected(Name ssid) = 0;
    virtual void NotifyVpnConnectedOnInsecureWiFi(Name ssid, const tuva::string8_t& location) = 0;
    virtual void NotifyVpnConnectedOnUserDefinedWiFi(Name ssid, const tuva::string8_t& location) = 0;
    virtual void NotifyImpossibleVpnConnection(Name ssid) = 0;
};
tuva::InterfacePtr<IWiFiProtectionNotifications> MakeWiFiProtectionNotifications(
    tuva::IServiceLocator& locator);

struct IInsecureWiFiRequestCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x910B839D};
    // There is an answer only if `result` is 0. The network and reason are always those of the question.
    virtual tuva::result_t OnRequestCompleted(tuva::result_t result, const InsecureWiFiDecision& decision,
                                              const NetworkAction& action) = 0;
};

struct IInsecureWiFiRequestResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0A19E8B6};
    // Throws if the action has no reason, or IModernAlertsSink is missing. The handle owns the callback.
    virtual tuva::result_t SuggestVpnConnection(
        const WirelessNetworkInfo& network, const NetworkAction& action,
        IInsecureWiFiRequestCallback* callback,
        tuva::InterfacePtr<product_platform::IActionRequest>& handle) = 0;
};
tuva::InterfacePtr<IInsecureWiFiRequestResolver> MakeInsecureWiFiRequestResolver(
    tuva::IServiceLocator& locator);

}  // namespace bl::wifi
