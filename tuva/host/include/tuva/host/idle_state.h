// Whether anybody works at the machine. Our host can't tell, and doesn't serve it.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IIdleState : IObject {
    static constexpr InterfaceId kIid{0x43953185};
    virtual bool IsIdle() = 0;
};

}  // namespace tuva
