// Files that grow line by line. Above 1 MB, the older half is deleted. An incomplete last line is ignored.
// Both functions throw on failure, and must not run at the same time.
#pragma once

#include <string>
#include <vector>

#include "tuva/string.h"

namespace host {

void AppendLine(std::u16string_view path, std::string_view text);
// Returns the oldest line first, or nothing if the folder has no such file.
std::vector<std::string> LoadLines(const tuva::string16_t& path);

}  // namespace host
