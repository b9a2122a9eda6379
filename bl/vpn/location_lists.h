// Converts the servers' regions to the product's locations. Throws if a city isn't valid UTF-8.
#pragma once

#include <functional>
#include <string>

#include "bl/vpn/location.h"
#include "tuva/host/vpn_service.h"
#include "tuva/text.h"

namespace bl::vpn {

inline vesp::Location MakeLocation(const vpn_client_facade::RegionRecord& region,
                                   const vpn_client_facade::InfraLocationRecord& location) {
    return {vesp::MakeLocationId(region.code, location.city), location.infraFlag,
            /*fromInfrastructure=*/true};
}

// Keeps the servers' order.
inline vesp::Locations ListLocations(const vpn_client_facade::Regions& regions) {
    vesp::Locations locations;
    for (const auto& region : regions)
        for (const auto& location : region.locations) locations.push_back(MakeLocation(region, location));
    return locations;
}

// For traces: returns text like "de;us_New_York", or " None".
template <class Items, class Name>
std::string JoinNames(const Items& items, Name name) {
    return items.empty() ? " None" : std::string(tuva::text::Join(items, ";", name));
}
inline std::string JoinIds(const vesp::Locations& locations) {
    return JoinNames(locations, &vesp::Location::id);
}

}  // namespace bl::vpn
