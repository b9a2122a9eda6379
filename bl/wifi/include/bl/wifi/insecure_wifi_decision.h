// The question whether to start the VPN in an insecure Wi-Fi network, and the user's answer.
#pragma once

#include "tuva/structure.h"

namespace bl::wifi {

struct InsecureWiFiDecision {
    tuva::string16_t ssid;
    std::uint32_t userChoice = 0;  // 0 starts the VPN, anything else ignores the network
    std::uint32_t reason = 0;      // why it counts as insecure
    bool remember = false;         // the answer holds for this network from now on
    TUVA_RECORD(InsecureWiFiDecision, 0xE9EB476F, ssid, userChoice, reason, remember)
};

}  // namespace bl::wifi
