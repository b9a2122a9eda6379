// Variables that the host defines for the product.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva {

struct IEnvironment : IObject {
    static constexpr InterfaceId kIid{0x6DD4BCBB};
    // Replaces each %Name%. Unknown names remain.
    virtual result_t ExpandEnvironmentVars(std::u16string_view text, string16_t& expanded) = 0;
};

}  // namespace tuva
