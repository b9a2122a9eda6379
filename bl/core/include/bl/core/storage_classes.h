// Class IDs for upgrades: the storage of the logics' values, and the object that carries them over.
#pragma once

#include "tuva/object.h"

namespace product_platform {

inline constexpr tuva::ClassId kPersistentStorageClass{0x84F1C407};
inline constexpr tuva::ClassId kPersistentStorageUpgraderClass{0x3E891A71};

}  // namespace product_platform
