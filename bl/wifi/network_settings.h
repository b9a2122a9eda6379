// The known Wi-Fi networks within the user's settings, and what is to be done in a network.
#pragma once

#include <algorithm>

#include "bl/vpn_features/product_settings.h"
#include "bl/wifi/insecure_wifi_decision.h"
#include "bl/wifi/wireless_info.h"
#include "tuva/datetime.h"

namespace bl::wifi {

struct NetworkAction {
    vesp::VpnAutoConnectRule rule;  // with the location of the user's standing choice
    std::optional<tuva::string8_t> proxyLocation;
    std::optional<tuva::string8_t> profile;
    std::optional<InsecureReason> reason;  // none where the user has decided on the VPN

    bool IsProvided() const { return rule.action != vesp::VpnAutoConnectAction::Nothing; }
};

inline bool IsSecureNetwork(const WirelessNetworkInfo& network) {
    return network.reputation.securingType == WlanSecuringType::Secure;
}

// The first of exactly that name, or null.
auto* FindKnownNetwork(auto& productSettings, std::u16string_view ssid) {
    auto& networks = productSettings.dozadIdorederiz.knownNetworks;
    const auto found = std::ranges::find(networks, ssid, &vesp::KnownWiFiNetwork::ssid);
    return found == networks.end() ? nullptr : &*found;
}

struct IWiFiNetworkActionProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x193022C8};
    // A failure leaves `action` as it was.
    virtual tuva::result_t GetInsecureNetworkAction(const WirelessNetworkInfo& network,
                                                    NetworkAction& action) = 0;
};

// Each is one transaction on the settings, whose subscribers may be called before it returns.
struct IWiFiNetworkSettingsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD4790DCD};
    virtual tuva::result_t AddNetwork(const WirelessNetworkInfo& network) = 0;  // unless it is known
    // These two do nothing for an unknown one.
    virtual tuva::result_t UpdateNetwork(std::u16string_view ssid,
                                         const vesp::VpnAutoConnectRule& action) = 0;
    virtual tuva::result_t UpdateConnectionTime(const WirelessNetworkInfo& network, tuva::DateTime time) = 0;
};

}  // namespace bl::wifi
