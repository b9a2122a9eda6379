// The VPN, as the console shows it.
#pragma once

#include "bl/vpn_features/product_settings.h"
#include "host/process/host.h"
#include "host/process/of_product.h"

namespace host::vpn {

extern const Command kConnect, kDisconnect, kLocations, kProvider, kVpn, kSet, kFeatures, kLocation, kOpen,
    kFeedback;

inline constexpr std::chrono::seconds kPatience{10};  // with an answer of the product

vesp::ProductSettings SettingsOf(Host& host);

// In words "[LOCATION] [via [LOCATION]]"; "optimal" is an empty one.
struct Route {
    tuva::string8_t location;
    std::optional<tuva::string8_t> proxyLocation;
};
Route ParseRoute(Arguments words);
std::string DescribeRoute(const Route& route);
// The same places, spelled as they are offered. Throws for any other. A country will do, too; while no
// location is known, any name may be right.
Route OfferedRoute(Host& host, const Route& route);
std::string DescribePlace(std::string_view id);  // an empty one is the optimal location
std::string DescribeVpn(Console& console);       // "Connected to us_New_York"
std::string DescribeReadiness(Console& console);
void DescribeBalloons(Console& console);
void OfferWindows(Console& console);

// Events, from now on.
void TellOfVpn(Console& console);
void TellOfRequests(Console& console);  // what its servers answer
void TellOfProblems(Console& console);
void TellOfFeedback(Console& console);

}  // namespace host::vpn
