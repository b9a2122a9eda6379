// Starts programs for users from a service. Both functions return a Windows error, or 0 for success.
#pragma once

#include "tuva/windows/environment_block.h"
#include "tuva/windows/handle.h"

namespace tuva::windows {

winapi::DWORD MakePrimaryToken(winapi::HANDLE token, Handle& primary);
winapi::DWORD StartOnUsersDesktop(const Handle& primaryToken, const string16_t& application,
                                  string16_t commandLine, const EnvironmentBlock& environment,
                                  winapi::DWORD flags, Handle& process);

}  // namespace tuva::windows
