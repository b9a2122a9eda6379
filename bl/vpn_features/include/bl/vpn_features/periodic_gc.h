// Starts the host's periodic release of unused memory.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IPeriodicGCController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E74101D};
    virtual tuva::result_t Start() = 0;  // starts it now instead of at the first VPN connection
};

}  // namespace vesp
