// Stores whether the product was installed as part of a bundle. Upgrades keep this value.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kBundleStorageClass{0x03B5FAFC};
inline constexpr tuva::ClassId kBundleInfoUpgraderClass{0x29E954BF};

struct IBundleStandaloneStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x261FE434};
    // Returns false if no type is stored, and leaves `type` unchanged.
    virtual bool GetInstallationType(std::uint32_t& type) = 0;
    // Throws if writing fails.
    virtual bool SetInstallationType(std::uint32_t type) = 0;
};

}  // namespace product_platform
