// Places that the VPN leads to: "us_east" lies in the region "us".
#pragma once

#include <string_view>

namespace product_platform {

// The whole id when it names no place within a region.
constexpr std::string_view GetRegionId(std::string_view locationId) {
    return locationId.substr(0, locationId.find('_'));
}

}  // namespace product_platform
