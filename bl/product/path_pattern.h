// A path with wildcards.
#pragma once

#include <vector>

#include "tuva/string.h"

namespace bl::product {

// '?' stands for one character and '*' for any number of them within one folder or name; "**" crosses
// folders. Case and the kind of separator don't matter, unless the disk tells such paths apart.
class PathPattern {
public:
    explicit PathPattern(std::u16string_view pattern);

    bool Matches(std::u16string_view path) const;

private:
    enum class Kind { Character, AnyCharacter, AnyName, AnyPath };
    struct Element {
        Kind kind;
        char16_t character = 0;
    };
    std::vector<Element> elements_;
};

}  // namespace bl::product
