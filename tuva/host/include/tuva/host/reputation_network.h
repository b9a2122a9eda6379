// The host's client of the reputation network.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IZephStatusProvider : IObject {
    static constexpr InterfaceId kIid{0x45416D49};
    // What it does without being asked.
    virtual result_t SetBackgroundActivity(bool allowed) = 0;
};

}  // namespace tuva
