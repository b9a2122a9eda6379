// The user's standing choice of where the VPN connects.
#pragma once

#include "bl/vpn_features/product_settings.h"

namespace vesp {

struct IDashboardLocationSettingsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x320FC2CE};
    // 0x80000061 for any but the automatic choice without the feature "PremiumLocations".
    virtual tuva::result_t SetLocationSettings(const LocationSettings& settings) = 0;
    // Without what the product's features don't allow now. It may ask the readiness and the locations, and
    // change the product's settings.
    virtual tuva::result_t GetLocationSettings(LocationSettings& settings) = 0;
};

}  // namespace vesp
