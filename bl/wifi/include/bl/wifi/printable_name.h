// Whoever runs an access point chooses its name.
#pragma once

#include "tuva/printable_name.h"

namespace bl::wifi {

using tuva::PrintableName;

}  // namespace bl::wifi
