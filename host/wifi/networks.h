// The connected networks on the console.
#pragma once

#include "host/process/package.h"

namespace host::wifi {

// Of a flaw or a reason by its name: "no password".
std::string WordFlaw(std::string_view name);

void TellOfNetworks(Console& console);

extern const Command kList, kJoin, kLeave;

}  // namespace host::wifi
