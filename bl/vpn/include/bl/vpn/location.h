// Places that the VPN leads to, as the product knows them.
#pragma once

#include "tuva/vector.h"

namespace vesp {

struct Location {
    tuva::string8_t id;
    bool infraFlag = false;
    bool fromInfrastructure = false;

    // Where it comes from doesn't count.
    bool operator==(const Location& other) const { return id == other.id && infraFlag == other.infraFlag; }
};
using Locations = tuva::vector_t<Location>;

// "us_New_York" for the region "US" and its city "New York"; empty, the optimal location, without a region.
// Throws when the city is no UTF-8.
tuva::string8_t MakeLocationId(std::string_view region, std::string_view city);

}  // namespace vesp
