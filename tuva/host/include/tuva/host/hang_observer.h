// A host may want to know that the product hangs, while the process is still as it was found.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IHangObserver : IObject {
    static constexpr InterfaceId kIid{0xDE1192C4};
    virtual result_t OnBeforeHangDumps() = 0;
};

}  // namespace tuva
