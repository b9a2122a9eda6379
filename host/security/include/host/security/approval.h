// Functions for commands whose changes the product's password may protect. Declare these commands with
// kMayPrompt.
#pragma once

#include <functional>

#include "bl/security/secure_desktop.h"
#include "host/process/package.h"
#include "tuva/structure.h"

namespace host {

// Call this before storing a service's settings. Throws unless the product approves.
void RequireApprovedChange(Console& console, const tuva::any_struct_t& settings);

// Call this before operations for which the product doesn't ask by itself. Throws unless the operation is
// approved.
void RequireApproval(Console& console, huxwend_common::secure_desktop_request_reason reason);

// Runs `calls` as the user at the machine's screen, even if the user interface is off. This is enough for
// operations for which the product asks by itself.
void CallAsUser(const std::function<void()>& calls);

}  // namespace host
