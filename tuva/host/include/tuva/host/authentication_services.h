// What the host decides about logging in to the product.
#pragma once

#include "tuva/object.h"

namespace tuva {

// Not every host has it.
struct IPasswordHashFormatProvider : IObject {
    static constexpr InterfaceId kIid{0x3233C38F};
    virtual result_t GetHashFormat(std::uint32_t& format) = 0;
};

}  // namespace tuva
