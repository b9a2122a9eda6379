// Controls the product's VPN as the suite, and prints what the suite is notified of.
#pragma once

#include "host/console/console.h"
#include "host/partner/suite.h"

namespace host::partner {

// Both wait for the VPN, and throw std::runtime_error if that fails.
void ConnectVpn(Console& console, Suite& suite, const std::string& region);
void DisconnectVpn(Console& console, Suite& suite);

}  // namespace host::partner
