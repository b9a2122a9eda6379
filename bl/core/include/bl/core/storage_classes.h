// Class IDs for upgrades: the logic that serves IPersistentStorageService, and the upgrader of its values.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kPersistentStorageClass{0x84F1C407};
inline constexpr tuva::ClassId kPersistentStorageUpgraderClass{0x3E891A71};

}  // namespace product_platform
