// The user's saved choice of VPN location.
#pragma once

#include "bl/vpn_features/product_settings.h"

namespace vesp {

struct IDashboardLocationSettingsManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x320FC2CE};
    // Without the feature "PremiumLocations", returns 0x80000061 unless only optimal locations are chosen.
    virtual tuva::result_t SetLocationSettings(const LocationSettings& settings) = 0;
    // Omits what the product's features don't allow now. May query the readiness and the locations, and
    // change the product's settings.
    virtual tuva::result_t GetLocationSettings(LocationSettings& settings) = 0;
};

}  // namespace vesp
