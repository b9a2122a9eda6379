// Has the host free memory from time to time while the VPN is in use.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IPeriodicGCController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E74101D};
    virtual tuva::result_t Start() = 0;  // without waiting for the first connection
};

}  // namespace vesp
