// The connected networks on the console.
#pragma once

#include <string>

#include "host/process/package.h"

namespace host::wifi {

// Whoever runs an access point chooses its name. Signs that would steer the terminal, or hide what stands
// beside them, are written as their numbers: "\x1b".
std::string PrintableName(std::u16string_view ssid);

void TellOfNetworks(Console& console);

extern const Command kList, kJoin, kLeave;

}  // namespace host::wifi
