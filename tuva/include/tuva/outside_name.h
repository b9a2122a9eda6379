// Checks file names from external sources, such as archives and indexes.
#pragma once

#include "tuva/paths.h"

namespace tuva::filesystem {

// Returns true if the name can't leave the folder to which it is appended: it has no drive, no leading
// separator, and no "..".
constexpr bool StaysBelow(std::u16string_view name) {
    // Plain names have no colon: it ends a drive or begins an alternate stream.
    if (name.empty() || IsPathSeparator(name.front()) || name.find(u':') != name.npos) return false;
    while (true) {
        const std::size_t end = name.find_first_of(u"\\/");
        if (name.substr(0, end) == u"..") return false;
        if (end == name.npos) return true;
        name.remove_prefix(end + 1);
    }
}

}  // namespace tuva::filesystem
