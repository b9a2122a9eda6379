// The optimal location, which the VPN service chooses itself.
#pragma once

#include <string_view>

namespace vesp {

constexpr bool IsOptimalLocation(std::string_view location) {
    return location.empty();
}

constexpr std::string_view GetLocationName(std::string_view location) {
    return IsOptimalLocation(location) ? "optimal" : location;
}

}  // namespace vesp
