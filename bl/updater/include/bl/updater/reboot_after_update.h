// The restarts that updated files ask for.
#pragma once

#include "tuva/object.h"

namespace product_platform {

// The logic hears of the runs that begin after somebody has asked for this.
struct IRebootAfterUpdate : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x207AA88D};
    // By any update since the service started.
    virtual tuva::result_t IsRestartRequested(bool& requested) = 0;
};

}  // namespace product_platform
