// Tells whether anyone is using the machine. This host can't tell, and doesn't provide it.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IIdleState : IObject {
    static constexpr InterfaceId kIid{0x43953185};
    virtual bool IsIdle() = 0;
};

}  // namespace tuva
