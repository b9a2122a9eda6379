// Describes a Wi-Fi network, its surroundings, and the machine for the reputation network.
#pragma once

#include "tuva/host/wifi_reputation.h"
#include "wlan_connection.h"

namespace bl::wifi {

// Throws if the machine's IDs can't be read, or the host refuses to list networks. Unknown addresses are 0.
tuva::WiFiNetworkReputationRequest MakeReputationRequest(tuva::IServiceLocator& locator,
                                                         const WlanConnectionInfo& connection);

}  // namespace bl::wifi
