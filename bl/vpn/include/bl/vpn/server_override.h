// A server to use in place of the VPN's own. The module only keeps it, until the product stops.
#pragma once

#include <optional>

#include "tuva/object.h"
#include "tuva/string.h"

namespace vesp {

struct ServerOverride {
    tuva::string8_t host;
    std::uint16_t port = 0;  // 0: none was named

    bool operator==(const ServerOverride&) const = default;
};

struct IVpnConnectionSettingsOverrider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x85D17540};
    // No URL, or an empty one, removes it and answers 1. One that fails changes nothing.
    virtual tuva::result_t SetOverride(const std::optional<tuva::string8_t>& url) = 0;
};

struct IVpnConnectionSettingsOverride : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8B3A2D59};
    virtual tuva::result_t GetOverride(ServerOverride& server) = 0;  // 1: there is none
};

}  // namespace vesp
