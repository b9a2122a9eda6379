// The VPN, as the console shows it.
#pragma once

#include "host/process/host.h"
#include "host/process/require.h"

namespace host::vpn {

extern const Command kConnect, kDisconnect, kLocations, kProvider, kVpn, kSet, kFeatures;

inline constexpr std::chrono::seconds kPatience{10};  // with an answer of the product

template <class I>
tuva::InterfacePtr<I> OfProduct(Host& host) {
    Require(host.isRunning(), "the product doesn't run");
    return tuva::Get<I>(*host.locator);
}

std::string DescribePlace(std::string_view id);  // an empty one is the optimal location
std::string DescribeVpn(Console& console);       // "Connected to us_New_York"
void DescribeBalloons(Console& console);
void TellOfVpn(Console& console);       // its events, from now on
void TellOfRequests(Console& console);  // the same for what its servers answer

}  // namespace host::vpn
