// The code of the other products' libraries.
#pragma once

#include "host/partner/suite.h"

namespace host::partner {

// The registry root that the suite's library returns and its loader expects.
inline constexpr char kSuiteGuid[] = "{3D9A6E15-C472-4B8F-A05D-E81F27C6B943}";

// Both register exports with the machine. Only libraries whose files exist can be loaded.
void AddProductInfoLibraries();
void AddRemoteLibraries(Suite& suite);

}  // namespace host::partner
