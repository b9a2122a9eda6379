// The VPN, as the console shows it.
#pragma once

#include "host/process/package.h"

namespace host::vpn {

extern const Command kConnect, kDisconnect, kLocations, kProvider, kVpn;

std::string DescribeVpn(Console& console);  // "Connected to us_New_York"
void TellOfVpn(Console& console);           // its events, from now on
void TellOfRequests(Console& console);      // the same for what its servers answer

}  // namespace host::vpn
