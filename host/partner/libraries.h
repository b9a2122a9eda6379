// The code behind the files of the other products.
#pragma once

#include "host/partner/suite.h"

namespace host::partner {

// What the suite's library calls its registry root, and its loader wants to hear.
inline constexpr char kSuiteGuid[] = "{3D9A6E15-C472-4B8F-A05D-E81F27C6B943}";

// Both make the exports known to the machine. Only libraries whose files are there can be loaded.
void AddProductInfoLibraries();
void AddRemoteLibraries(Suite& suite);

}  // namespace host::partner
