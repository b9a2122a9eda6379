// Console commands for Wi-Fi networks.
#pragma once

#include "host/process/package.h"

namespace host::wifi {

// Converts the name of a flaw or reason to words: "no password".
std::string WordFlaw(std::string_view name);

void TellOfNetworks(Console& console);

extern const Command kList, kJoin, kLeave;

}  // namespace host::wifi
