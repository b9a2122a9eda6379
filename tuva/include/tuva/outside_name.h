// Names of files that come from outside, as in an archive or an index.
#pragma once

#include "tuva/paths.h"

namespace tuva::filesystem {

// Whether such a name leads below the folder that it is appended to: it must have no drive, no separator at
// its beginning and no "..". Either kind of separator counts.
constexpr bool StaysBelow(std::u16string_view name) {
    // A colon ends a drive, or begins another stream of a file: no plain name has one.
    if (name.empty() || IsPathSeparator(name.front()) || name.find(u':') != name.npos) return false;
    while (true) {
        const std::size_t end = name.find_first_of(u"\\/");
        if (name.substr(0, end) == u"..") return false;
        if (end == name.npos) return true;
        name.remove_prefix(end + 1);
    }
}

}  // namespace tuva::filesystem
