// Optional service that is notified of a hang before dumps are written.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IHangObserver : IObject {
    static constexpr InterfaceId kIid{0xDE1192C4};
    virtual result_t OnBeforeHangDumps() = 0;
};

}  // namespace tuva
