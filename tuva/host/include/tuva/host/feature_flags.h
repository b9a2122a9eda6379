// Named switches that the maker's server sets for a machine.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct IHostFeatureFlags : IObject {
    static constexpr InterfaceId kIid{0x9CAA2097};
    // An unknown name is no failure: it is off, and not present.
    virtual result_t GetSwitch(std::string_view name, bool& value, bool& present) = 0;
};

}  // namespace tuva
