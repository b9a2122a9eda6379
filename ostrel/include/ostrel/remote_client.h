// The class through which other processes reach the task manager, until its shutdown.
#pragma once

#include "tuva/object.h"

namespace ost {

inline constexpr tuva::ClassId kRemoteClientFactoryClass{0xBDD5F0E1};

}  // namespace ost
