// Protected folders for programs that the service runs, and for files that it restores.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/handle.h"

namespace tuva::filesystem {

// Ensures that the folder of `path` exists, and that users can read it, but only the system and
// administrators can write to it. If its owner or permissions differ, replaces it with an empty one. The
// folder can't be removed until the handle is closed. Throws on failure.
windows::Handle HoldProtectedFolderOf(std::u16string_view path);

}  // namespace tuva::filesystem
