// Matches text against masks with "*" and "?".
#pragma once

#include <functional>
#include <string_view>

namespace tuva {

// '?' matches one unit, and '*' any number of them. `same` compares all other units.
template <class Same = std::equal_to<>>
constexpr bool WildcardMatch(std::u16string_view text, std::u16string_view mask, Same same = {}) {
    constexpr std::size_t kNone = std::u16string_view::npos;
    std::size_t at = 0, in = 0, star = kNone, taken = 0;
    while (at < text.size()) {
        if (in < mask.size() && mask[in] == u'*') {
            star = in++;
            taken = at;
        } else if (in < mask.size() && (mask[in] == u'?' || same(mask[in], text[at]))) {
            ++in;
            ++at;
        } else if (star != kNone) {
            // Let the last star match one more unit. Earlier stars never need this.
            in = star + 1;
            at = ++taken;
        } else {
            return false;
        }
    }
    return mask.find_first_not_of(u'*', in) == kNone;
}

}  // namespace tuva
