// How the product was installed, where that was as a part of a bundle. It outlives the product's upgrades.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kBundleStorageClass{0x03B5FAFC};
inline constexpr tuva::ClassId kBundleInfoUpgraderClass{0x29E954BF};

// A write that fails throws.
struct IBundleStandaloneStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x261FE434};
    // False when nobody has said it yet; the type stays as it was then.
    virtual bool GetInstallationType(std::uint32_t& type) = 0;
    virtual bool SetInstallationType(std::uint32_t type) = 0;
};

}  // namespace product_platform
