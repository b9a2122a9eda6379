// The VPN, as the console shows it.
#pragma once

#include "console.h"

namespace host {

std::string DescribeVpn(Host& host);  // "Connected to us_New_York"
// Tells its events from now on, until the product has stopped.
void WatchVpn(Console& console);

}  // namespace host
