// Lets the host announce installations, since it has no setup program that updates the running product.
#pragma once

#include "bl/core/init_mode.h"

namespace bl::module {

struct IInstallAnnouncer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2B90E6D7};
    // Fires IPostInstallEvent, like the first start after an installation.
    virtual tuva::result_t AnnounceInstallation(product_platform::InstallReason reason) = 0;
};

}  // namespace bl::module
