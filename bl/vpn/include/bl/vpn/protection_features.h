// What the provider can block inside its tunnel: advertising, tracking.
#pragma once

#include "bl/vpn/connection_types.h"
#include "tuva/events.h"

namespace vesp {

std::string_view GetName(ProtectionFeature feature);
// By the name that the VPN client gives it; 0x8000004C for any other text.
tuva::result_t FindProtectionFeature(std::string_view text, ProtectionFeature& feature);
// In their order, without those that are unknown.
tuva::vector_t<ProtectionFeature> FindProtectionFeatures(const vpn_client_facade::Features& texts);
std::string_view GetClientName(ProtectionFeature feature);

using ProtectionFeatures = tuva::vector_t<ProtectionFeature>;

struct IProtectionFeaturesProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3EB7D554};
    // As the servers told them last; 1 before they have. Every call asks them again.
    virtual tuva::result_t GetFeatures(ProtectionFeatures& features) = 0;
};

// The first list and every change, in their order.
struct IProtectionFeaturesProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2122DD8C}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnProtectionFeaturesChanged(const ProtectionFeatures& features) = 0;
};

}  // namespace vesp
