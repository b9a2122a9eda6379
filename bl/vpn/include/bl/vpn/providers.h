// The VPN providers that the product can work with.
#pragma once

#include <algorithm>
#include <array>

#include "tuva/host/vpn_service.h"

namespace vesp {

// The most preferred one first.
constexpr std::array<vpn_client_facade::VpnProvider, 4> GetSupportedVpnProviders() {
    using enum vpn_client_facade::VpnProvider;
    return {SdWanGlobal, SdWanRu, Pango, RuvuVpn};
}

constexpr bool IsSupported(vpn_client_facade::VpnProvider provider) {
    return std::ranges::count(GetSupportedVpnProviders(), provider) != 0;
}

}  // namespace vesp
