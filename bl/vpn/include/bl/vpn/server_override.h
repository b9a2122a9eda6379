// A server to use instead of the VPN's own. The module only stores it, until the product stops.
#pragma once

#include <optional>

#include "tuva/object.h"
#include "tuva/string.h"

namespace vesp {

struct ServerOverride {
    tuva::string8_t host;
    std::uint16_t port = 0;  // 0: not specified

    bool operator==(const ServerOverride&) const = default;
};

struct IVpnConnectionSettingsOverrider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x85D17540};
    // A missing or empty URL removes the override and returns 1. An invalid URL changes nothing.
    virtual tuva::result_t SetOverride(const std::optional<tuva::string8_t>& url) = 0;
};

struct IVpnConnectionSettingsOverride : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8B3A2D59};
    virtual tuva::result_t GetOverride(ServerOverride& server) = 0;  // 1: no override
};

}  // namespace vesp
