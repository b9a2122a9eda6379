// For tests that make every call fail in turn.
#pragma once

#include <map>
#include <string>

namespace winapi {

// Returns the number of calls of each function on this machine.
std::map<std::string, int> CountCalls();
// Removes all remaining faults.
void ForgetFaults();

}  // namespace winapi
