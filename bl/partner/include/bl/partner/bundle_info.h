// Whether the product came alone or together with another one of its maker.
#pragma once

#include "tuva/object.h"

// Other numbers name the product that it came with.
inline constexpr std::uint32_t kStandaloneBundleType = 0;
inline constexpr std::uint32_t kUnknownBundleType = 0xFFFFFFFF;

struct IVpnBundleInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5CA24B08};
    // 1 and kUnknownBundleType when no type is stored.
    virtual tuva::result_t GetBundleProductType(std::uint32_t& type) = 0;
    // 0 when the partner's suite is connected and of tier 290 or 236, else 1.
    virtual tuva::result_t CheckHuxTier() = 0;
};
