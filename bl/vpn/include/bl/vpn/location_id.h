// Parts of location IDs: "us_east" is in the region "us".
#pragma once

#include <string_view>

namespace product_platform {

// Returns the whole ID if it names only a region.
constexpr std::string_view GetRegionId(std::string_view locationId) {
    return locationId.substr(0, locationId.find('_'));
}

}  // namespace product_platform
