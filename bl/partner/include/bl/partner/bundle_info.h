// Tells whether the product was installed alone or with another of the vendor's products.
#pragma once

#include "tuva/object.h"

// Other numbers identify the product that it came with.
inline constexpr std::uint32_t kStandaloneBundleType = 0;
inline constexpr std::uint32_t kUnknownBundleType = 0xFFFFFFFF;

struct IVpnBundleInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5CA24B08};
    // Returns 1 and kUnknownBundleType if no type is stored.
    virtual tuva::result_t GetBundleProductType(std::uint32_t& type) = 0;
    // Returns 0 if the partner suite is connected and has tier 290 or 236, and otherwise 1.
    virtual tuva::result_t CheckHuxTier() = 0;
};
