// The ids by which settings refer to applications.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

struct IApplicationIdCalculator : IObject {
    static constexpr InterfaceId kIid{0xBBCD45AA};
    // `name` is the application's path or command line.
    virtual result_t CalculateId(std::u16string_view name, std::uint64_t& id) = 0;
    // Before all ids are calculated anew.
    virtual result_t Reset() = 0;
};

}  // namespace tuva
