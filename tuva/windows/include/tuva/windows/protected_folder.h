// For the programs that the service runs, and the files that it puts back.
#pragma once

#include "tuva/string.h"
#include "tuva/windows/handle.h"

namespace tuva::filesystem {

// Makes sure of the folder in which `path` lies: users may read there, and only the system and administrators
// may write. One that somebody else has made or opened to others goes with its content, and a new one takes
// its place. It stays there until the handle closes. Throws.
windows::Handle HoldProtectedFolderOf(std::u16string_view path);

}  // namespace tuva::filesystem
