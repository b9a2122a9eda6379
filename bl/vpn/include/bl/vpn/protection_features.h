// Protection against ads and trackers inside the tunnel.
#pragma once

#include "bl/vpn/connection_types.h"
#include "tuva/events.h"

namespace vesp {

std::string_view GetName(ProtectionFeature feature);
// Finds a feature by the VPN client's name for it. Returns 0x8000004C for any other text.
tuva::result_t FindProtectionFeature(std::string_view text, ProtectionFeature& feature);
// Returns the features that are known, in the given order.
tuva::vector_t<ProtectionFeature> FindProtectionFeatures(const vpn_client_facade::Features& texts);
std::string_view GetClientName(ProtectionFeature feature);

using ProtectionFeatures = tuva::vector_t<ProtectionFeature>;

struct IProtectionFeaturesProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3EB7D554};
    // Returns the servers' last list, or 1 if there is none. Each call requests a new list.
    virtual tuva::result_t GetFeatures(ProtectionFeatures& features) = 0;
};

// Reports the first list and every change in order.
struct IProtectionFeaturesProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2122DD8C}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnProtectionFeaturesChanged(const ProtectionFeatures& features) = 0;
};

}  // namespace vesp
