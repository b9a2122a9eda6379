// What the reputation network is told of a Wi-Fi network, its surroundings and the machine.
#pragma once

#include "tuva/host/wifi_reputation.h"
#include "wlan_connection.h"

namespace bl::wifi {

// Throws when the machine's ids can't be had, or no list of networks. Unknown addresses are 0.
tuva::WiFiNetworkReputationRequest MakeReputationRequest(tuva::IServiceLocator& locator,
                                                         const WlanConnectionInfo& connection);

}  // namespace bl::wifi
