// For the host, which has no setup program that could update the product while it runs.
#pragma once

#include "bl/core/init_mode.h"

namespace bl::module {

struct IInstallAnnouncer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2B90E6D7};
    // The logics hear of it as they do at the first start after an installation.
    virtual tuva::result_t AnnounceInstallation(product_platform::InstallReason reason) = 0;
};

}  // namespace bl::module
