// Console commands and output for the VPN.
#pragma once

#include "bl/vpn_features/product_settings.h"
#include "host/process/host.h"
#include "host/process/of_product.h"

namespace host::vpn {

extern const Command kConnect, kDisconnect, kLocations, kProvider, kVpn, kSet, kFeatures, kLocation, kOpen,
    kFeedback;

inline constexpr std::chrono::seconds kPatience{10};  // for responses of the product

vesp::ProductSettings SettingsOf(Host& host);

// Parsed from "[LOCATION] [via [LOCATION]]"; "optimal" is an empty location.
struct Route {
    tuva::string8_t location;
    std::optional<tuva::string8_t> proxyLocation;
};
Route ParseRoute(Arguments words);
std::string DescribeRoute(const Route& route);
// Returns the same locations in the product's spelling. Also accepts countries, and any name while no
// locations are known. Throws if a location is unknown.
Route OfferedRoute(Host& host, const Route& route);
std::string DescribePlace(std::string_view id);  // empty: the optimal location
std::string DescribeVpn(Console& console);       // such as "Connected to us_New_York"
std::string DescribeReadiness(Console& console);
void DescribeBalloons(Console& console);
void OfferWindows(Console& console);

// Subscribe the console to events.
void TellOfVpn(Console& console);
void TellOfRequests(Console& console);  // responses of the VPN servers
void TellOfProblems(Console& console);
void TellOfFeedback(Console& console);

}  // namespace host::vpn
