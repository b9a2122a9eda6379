// The question whether to start the VPN in an insecure Wi-Fi network, and the user's answer.
#pragma once

#include "tuva/structure.h"

namespace bl::wifi {

enum class InsecureReason : std::uint32_t {
    NoPassword = 0,
    PublicNetwork = 1,
    PopularSSID = 2,
    WeakEncryption = 3,
    WPSAvailable = 4
};

// Returns an empty string for other values.
inline std::string_view GetName(InsecureReason reason) {
    constexpr std::string_view kNames[] = {"NoPassword", "PublicNetwork", "PopularSSID", "WeakEncryption",
                                           "WPSAvailable"};
    return reason <= InsecureReason::WPSAvailable ? kNames[static_cast<std::size_t>(reason)] : "";
}

struct InsecureWiFiDecision {
    tuva::string16_t ssid;
    std::uint32_t userChoice = 0;  // 0 starts the VPN, all other values ignore the network
    std::uint32_t reason = 0;      // an InsecureReason
    bool remember = false;         // also use the answer for this network in the future
    TUVA_RECORD(InsecureWiFiDecision, 0xE9EB476F, ssid, userChoice, reason, remember)
};

}  // namespace bl::wifi
