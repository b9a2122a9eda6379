// Groups of connection scenarios.
#pragma once

#include "bl/vpn/connection_types.h"

namespace vesp {

// Both tests are inclusive range checks on the enumerators' numbers, so a value added between a
// group's two ends joins that group.
constexpr bool IsWiFiConnectionScenario(ConnectionScenario scenario) {
    return scenario >= ConnectionScenario::AutostartOnInsecureWiFiNetwork &&
           scenario <= ConnectionScenario::UserDecisionOnPublicWiFiNetwork;
}

// True for 13 to 17; the valid but unnamed 11 and 12 fall between the ranges and belong to neither
// group.
constexpr bool IsWebConnectionScenario(ConnectionScenario scenario) {
    return scenario >= ConnectionScenario::BankScenario &&
           scenario <= ConnectionScenario::UserDefinedWebScenario;
}

}  // namespace vesp
