// Changes by partners who sell the product under their own name.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct RebrandingConfiguration {
    bool hidePrices = false;
};

struct IRebrandingProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1EF0BDDA};
    virtual tuva::result_t GetRebrandingConfiguration(RebrandingConfiguration& configuration) = 0;
};

}  // namespace product_platform
