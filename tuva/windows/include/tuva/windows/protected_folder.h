// Protected folders for programs that the service runs and files that it restores, and a check of owners.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/principals.h"

namespace tuva::filesystem {

// Ensures that the folder of `path` exists, and that users can read it, but only the system and
// administrators can write to it. If its owner or permissions differ, replaces it with an empty one. The
// folder can't be removed until the handle is closed. Throws on failure.
windows::Handle HoldProtectedFolderOf(std::u16string_view path);

// Returns false if the user, the system, or the administrators own the folder. Throws if it can't be queried.
bool IsOwnedByOthers(const windows::Handle& folder, const security::PrincipalId& user);

}  // namespace tuva::filesystem
