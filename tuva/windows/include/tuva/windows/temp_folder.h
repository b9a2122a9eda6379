// The temporary folder of the process.
#pragma once

#include "tuva/string.h"

namespace tuva::filesystem {

// Gets the path with a trailing separator. The folder may not exist.
result_t GetTempFolder(string16_t& path);
// Replaces short names, which "TEMP" often contains. The path must exist.
result_t GetLongPath(std::u16string_view path, string16_t& longPath);

}  // namespace tuva::filesystem
