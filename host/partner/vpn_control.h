// The suite turns the product's VPN on and off. The console says what it hears of that.
#pragma once

#include "host/console/console.h"
#include "host/partner/suite.h"

namespace host::partner {

// Both wait for the VPN, and throw std::runtime_error with what the product answered.
void ConnectVpn(Console& console, Suite& suite, const std::string& region);
void DisconnectVpn(Console& console, Suite& suite);

}  // namespace host::partner
