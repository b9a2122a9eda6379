// Prints names of Wi-Fi networks, which can contain anything that the access point's owner chose.
#pragma once

#include "tuva/printable_name.h"

namespace bl::wifi {

using tuva::PrintableName;

}  // namespace bl::wifi
