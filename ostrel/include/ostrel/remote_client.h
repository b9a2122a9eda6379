// The class that creates the task manager's facades. After its shutdown, it refuses user interfaces.
#pragma once

#include "tuva/object.h"

namespace ost {

inline constexpr tuva::ClassId kRemoteClientFactoryClass{0xBDD5F0E1};

}  // namespace ost
