/*
 * Tests a text against the stored masks in the order they were added and returns the ids of those
 * that match, so an id with two matching masks comes back twice.
 */
#include "tuva/string_matcher.h"

#include "tuva/exception.h"
#include "tuva/wildcard.h"

namespace tuva {

void StringMatcher::AddMask(std::u16string_view mask, std::uint32_t id) {
    constexpr std::size_t kLongest = 32768;
    if (mask.size() > kLongest)
        throw CheckResultFailedException(eInvalidPathName) << "Matcher mask is too long";
    masks_.push_back({string16_t(mask), id});
}

std::vector<std::uint32_t> StringMatcher::Match(std::u16string_view text) const {
    std::vector<std::uint32_t> ids;
    for (const Mask& mask : masks_)
        if (WildcardMatch(text, mask.text)) ids.push_back(mask.id);
    return ids;
}

}  // namespace tuva
