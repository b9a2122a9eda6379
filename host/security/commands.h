/*
 * Declares console commands for password protection, generated passwords, accounts and client
 * programs; each gets the typed words and reports through the console.
 */
#pragma once

#include "host/process/package.h"

namespace host::security {

void SetPassword(Console& console, Arguments arguments);
void RemovePassword(Console& console, Arguments arguments);
void CheckPassword(Console& console, Arguments arguments);
void MakePassword(Console& console, Arguments arguments);
void CheckAdministrator(Console& console, Arguments arguments);
void AddUser(Console& console, Arguments arguments);
void RunClient(Console& console, Arguments arguments);

}  // namespace host::security
