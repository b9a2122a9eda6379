// Calculates the IDs by which settings refer to applications.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct IApplicationIdCalculator : IObject {
    static constexpr InterfaceId kIid{0xBBCD45AA};
    // `name` is the application's path or command line.
    virtual result_t CalculateId(std::u16string_view name, std::uint64_t& id) = 0;
    // Call it before you recalculate all IDs.
    virtual result_t Reset() = 0;
};

}  // namespace tuva
