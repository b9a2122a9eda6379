// For upgrades: what the logics have stored stands in the area of the first class, and the second one carries
// it over.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kPersistentStorageClass{0x84F1C407};
inline constexpr tuva::ClassId kPersistentStorageUpgraderClass{0x3E891A71};

}  // namespace product_platform
