// VPN locations as the product represents them.
#pragma once

#include "tuva/vector.h"

namespace vesp {

struct Location {
    tuva::string8_t id;
    bool infraFlag = false;
    bool fromInfrastructure = false;

    // Ignores `fromInfrastructure`.
    bool operator==(const Location& other) const { return id == other.id && infraFlag == other.infraFlag; }
};
using Locations = tuva::vector_t<Location>;

// Returns "us_New_York" for region "US" and city "New York", and an empty ID (the optimal location) without a
// region. Throws if the city isn't UTF-8.
tuva::string8_t MakeLocationId(std::string_view region, std::string_view city);

}  // namespace vesp
