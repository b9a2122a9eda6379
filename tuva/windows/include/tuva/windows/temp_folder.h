// The temporary folder of the process.
#pragma once

#include "tuva/string.h"

namespace tuva::filesystem {

// With a separator at its end. It need not exist.
result_t GetTempFolder(string16_t& path);
// Of what exists, without the short names that "TEMP" often holds.
result_t GetLongPath(std::u16string_view path, string16_t& longPath);

}  // namespace tuva::filesystem
