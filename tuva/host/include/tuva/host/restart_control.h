// Host service that restarts the product or the system.
#pragma once

#include "tuva/object.h"

namespace tuva {

// Both functions only request the restart, and return before the product stops.
struct IRestartControl : IObject {
    static constexpr InterfaceId kIid{0xC62F1029};
    virtual result_t RestartService() = 0;
    virtual result_t RebootOs() = 0;
};

}  // namespace tuva
