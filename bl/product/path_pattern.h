#pragma once

#include <vector>

#include "tuva/string.h"

namespace bl::product {

// '?' matches one character and '*' any number of them, within one folder or file name; "**" also crosses
// folders. The path may differ from the pattern in case and the kind of separator. If Windows supports
// case-sensitive folders, both spellings must then lead to the same existing file.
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
