// Start settings of the host's VPN client, provided by the module.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace tuva {

inline constexpr char16_t kVpnClientService[] = u"VpnClientImpl";

struct VpnServiceHost {
    string8_t host;
    vector_t<string8_t> ips;
    TUVA_RECORD(VpnServiceHost, 0x3B664841, host, ips)
};

struct VpnClientSettings {
    string8_t discoveryUrl;
    string16_t knownProblemsUrl;
    Guid installationId{};
    std::uint32_t first = 0, second = 0, third = 0;
    vector_t<VpnServiceHost> serviceHosts;
    TUVA_RECORD(VpnClientSettings, 0x3B664840, discoveryUrl, knownProblemsUrl, installationId, first, second,
                third, serviceHosts)
};

}  // namespace tuva
