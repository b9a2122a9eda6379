// Files that grow by lines, up to 1 MB: then the older half goes. Its last byte makes a line: one that isn't
// whole doesn't count. These throw when they fail, and the caller keeps them apart.
#pragma once

#include <string>
#include <vector>

#include "tuva/string.h"

namespace host {

void AppendLine(std::u16string_view path, std::string_view text);
// The oldest first; none when there is no such file.
std::vector<std::string> LoadLines(const tuva::string16_t& path);

}  // namespace host
