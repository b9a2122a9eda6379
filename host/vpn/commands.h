// The VPN, as the console shows it.
#pragma once

#include "host/process/package.h"

namespace host::vpn {

extern const Command kConnect, kDisconnect;

std::string DescribeVpn(Console& console);  // "Connected to us_New_York"
void TellOfVpn(Console& console);           // its events, from now on

}  // namespace host::vpn
