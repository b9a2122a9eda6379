// VPN providers that the product supports.
#pragma once

#include <algorithm>
#include <array>

#include "tuva/host/vpn_service.h"

namespace vesp {

// Returns the providers in order of preference.
constexpr std::array<vpn_client_facade::VpnProvider, 4> GetSupportedVpnProviders() {
    using enum vpn_client_facade::VpnProvider;
    return {SdWanGlobal, SdWanRu, Pango, RuvuVpn};
}

constexpr bool IsSupported(vpn_client_facade::VpnProvider provider) {
    return std::ranges::count(GetSupportedVpnProviders(), provider) != 0;
}

}  // namespace vesp
