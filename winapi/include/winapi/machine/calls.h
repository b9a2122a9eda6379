// For tests that make every call fail in turn.
#pragma once

#include <map>
#include <string>

namespace winapi {

// How often each function has been called on this machine.
std::map<std::string, int> CountCalls();
// Those that no call has met yet.
void ForgetFaults();

}  // namespace winapi
