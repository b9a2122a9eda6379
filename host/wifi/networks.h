// The connected networks on the console.
#pragma once

#include "host/process/package.h"

namespace host::wifi {

void TellOfNetworks(Console& console);

extern const Command kList, kJoin, kLeave;

}  // namespace host::wifi
