// Restarts that updated files require.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct IRebootAfterUpdate : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x207AA88D};
    // Returns whether any run since the logic's creation has required a restart.
    virtual tuva::result_t IsRestartRequested(bool& requested) = 0;
};

}  // namespace product_platform
