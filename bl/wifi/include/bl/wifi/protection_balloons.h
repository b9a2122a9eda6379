// Balloons of Wi-Fi protection.
#pragma once

#include <optional>

#include "tuva/structure.h"

namespace bl::wifi {

// Tag of `eNtfInsecureNetwork`. The others use the VPN connection's tag, and are revoked with its balloons.
inline constexpr std::string_view kInsecureWiFiTag = "InsecureWiFi";

inline constexpr std::uint32_t eNtfInsecureNetwork = 0x30065;
inline constexpr std::uint32_t eNtfVpnOnInsecureWiFi = 0x400C9;
inline constexpr std::uint32_t eNtfVpnOnUserDefinedWiFi = 0x400DC;
inline constexpr std::uint32_t eNtfImpossibleVpnConnection = 0x300CC;

struct InsecureNetworkParams {
    // These three are used only by the user interface.
    std::uint32_t reserved1 = 1;
    std::uint32_t reserved2 = 0;
    std::optional<std::uint32_t> reserved3;
    tuva::string16_t ssid;
    TUVA_RECORD(InsecureNetworkParams, 0x973FED8A, reserved1, reserved2, reserved3, ssid)
};

struct VpnOnInsecureWiFiParams {
    tuva::string16_t ssid;
    tuva::string8_t location;
    TUVA_RECORD(VpnOnInsecureWiFiParams, 0x0B0AF8D8, ssid, location)
};

struct VpnOnUserDefinedWiFiParams {
    tuva::string16_t ssid;
    tuva::string8_t location;
    TUVA_RECORD(VpnOnUserDefinedWiFiParams, 0x5D6FCC62, ssid, location)
};

struct ImpossibleVpnConnectionParams {
    tuva::string16_t ssid;
    TUVA_RECORD(ImpossibleVpnConnectionParams, 0xE5E678FF, ssid)
};

}  // namespace bl::wifi
