// Known Wi-Fi networks in the user's settings, and the action to take in a network.
#pragma once

#include <algorithm>

#include "bl/vpn_features/product_settings.h"
#include "bl/wifi/insecure_wifi_decision.h"
#include "bl/wifi/wireless_info.h"
#include "tuva/datetime.h"

namespace bl::wifi {

struct NetworkAction {
    vesp::VpnAutoConnectRule rule;  // with the location selected on the dashboard
    std::optional<tuva::string8_t> proxyLocation;
    std::optional<tuva::string8_t> profile;
    std::optional<InsecureReason> reason;  // set for Ask; empty if the user set this network to Connect

    bool IsProvided() const { return rule.action != vesp::VpnAutoConnectAction::Nothing; }
};

inline bool IsSecureNetwork(const WirelessNetworkInfo& network) {
    return network.reputation.securingType == WlanSecuringType::Secure;
}

// Returns the first network with exactly this name, or null.
auto* FindKnownNetwork(auto& productSettings, std::u16string_view ssid) {
    auto& networks = productSettings.dozadIdorederiz.knownNetworks;
    const auto found = std::ranges::find(networks, ssid, &vesp::KnownWiFiNetwork::ssid);
    return found == networks.end() ? nullptr : &*found;
}

struct IWiFiNetworkActionProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x193022C8};
    // Leaves `action` unchanged on failure.
    virtual tuva::result_t GetInsecureNetworkAction(const WirelessNetworkInfo& network,
                                                    NetworkAction& action) = 0;
};

// Each function is one transaction on the settings, and may call their subscribers before it returns.
struct IWiFiNetworkSettingsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD4790DCD};
    virtual tuva::result_t AddNetwork(const WirelessNetworkInfo& network) = 0;  // ignores known networks
    // Both functions ignore unknown networks.
    virtual tuva::result_t UpdateNetwork(std::u16string_view ssid,
                                         const vesp::VpnAutoConnectRule& action) = 0;
    virtual tuva::result_t UpdateConnectionTime(const WirelessNetworkInfo& network, tuva::DateTime time) = 0;
};

}  // namespace bl::wifi
