// Restarts that updated files require.
#pragma once

#include "tuva/object.h"

namespace product_platform {

// The first request for this interface creates the logic, which misses all earlier runs.
struct IRebootAfterUpdate : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x207AA88D};
    // Covers all later runs until the service stops.
    virtual tuva::result_t IsRestartRequested(bool& requested) = 0;
};

}  // namespace product_platform
