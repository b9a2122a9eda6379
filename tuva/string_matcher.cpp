#include "tuva/string_matcher.h"

#include "tuva/exception.h"

namespace tuva {
namespace {

// After a mismatch the last star takes one more character. Earlier stars never need another try.
bool Fits(std::u16string_view text, std::u16string_view mask) {
    constexpr std::size_t kNone = std::u16string_view::npos;
    std::size_t at = 0, in = 0, star = kNone, taken = 0;
    while (at < text.size()) {
        if (in < mask.size() && mask[in] == u'*') {
            star = in++;
            taken = at;
        } else if (in < mask.size() && (mask[in] == u'?' || mask[in] == text[at])) {
            ++in;
            ++at;
        } else if (star != kNone) {
            in = star + 1;
            at = ++taken;
        } else {
            return false;
        }
    }
    return mask.find_first_not_of(u'*', in) == kNone;
}

}  // namespace

void StringMatcher::AddMask(std::u16string_view mask, std::uint32_t id) {
    constexpr std::size_t kLongest = 32768;
    if (mask.size() > kLongest)
        throw CheckResultFailedException("Matcher mask is too long", eInvalidPathName);
    masks_.push_back({string16_t(mask), id});
}

std::vector<std::uint32_t> StringMatcher::Match(std::u16string_view text) const {
    std::vector<std::uint32_t> ids;
    for (const Mask& mask : masks_)
        if (Fits(text, mask.text)) ids.push_back(mask.id);
    return ids;
}

}  // namespace tuva
