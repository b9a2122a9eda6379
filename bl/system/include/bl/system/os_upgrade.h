// What follows when Windows has been upgraded under the product.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kOsUpgradeClass{0x0D9520ED};

struct IOsUpgradeSetup : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB592F84B};
    // Whether it is reported that the product has adapted itself to the new system.
    virtual tuva::result_t EnableSystemAuditReport(bool enable) = 0;
};

}  // namespace product_platform
