// Which of many masks a file name fits.
#pragma once

#include <vector>

#include "tuva/string.h"

namespace tuva {

// '?' stands for one character, '*' for any number of them; all others for themselves, case included.
class StringMatcher {
public:
    // Throws for a mask of more than 32768 characters.
    void AddMask(std::u16string_view mask, std::uint32_t id);
    // The ids of all masks that fit, in the order in which they were added.
    std::vector<std::uint32_t> Match(std::u16string_view text) const;

private:
    struct Mask {
        string16_t text;
        std::uint32_t id;
    };
    std::vector<Mask> masks_;
};

}  // namespace tuva
