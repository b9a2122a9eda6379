// Finds the masks that match a file name.
#pragma once

#include <vector>

#include "tuva/string.h"

namespace tuva {

// '?' matches one character, and '*' any number. All others must match exactly.
class StringMatcher {
public:
    // Throws if the mask has more than 32768 characters.
    void AddMask(std::u16string_view mask, std::uint32_t id);
    // Returns the IDs of all matching masks, in the order of their addition.
    std::vector<std::uint32_t> Match(std::u16string_view text) const;

private:
    struct Mask {
        string16_t text;
        std::uint32_t id;
    };
    std::vector<Mask> masks_;
};

}  // namespace tuva
