// For commands that change what the product's password may protect. They are declared with kMayPrompt.
#pragma once

#include <functional>

#include "bl/security/secure_desktop.h"
#include "host/process/package.h"
#include "tuva/structure.h"

namespace host {

// Before a record of a service's settings is stored. Throws std::runtime_error unless the product approves.
void RequireApprovedChange(Console& console, const tuva::any_struct_t& settings);

// Before an operation for which the product doesn't ask by itself. Throws unless it is approved.
void RequireApproval(Console& console, huxwend_common::secure_desktop_request_reason reason);

// For calls of the product that ask by themselves: they are made for the user at the machine's screen, also
// while the user interface is off.
void CallAsUser(const std::function<void()>& calls);

}  // namespace host
