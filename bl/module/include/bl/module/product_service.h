// Class ID of the service through which the host starts the product.
#pragma once

#include "tuva/object.h"

namespace bl::module {

inline constexpr tuva::ClassId kProductServiceClass{0x39B33E28};

}  // namespace bl::module
