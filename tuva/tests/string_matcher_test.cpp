/*
 * Several masks are registered under numeric ids in one matcher, and one lookup returns the ids of
 * those that match the whole text, with case respected.
 */
#include "tuva/string_matcher.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"

namespace tuva {
namespace {

TEST(StringMatcherTest, FindsMatchingMasks) {
    StringMatcher matcher;
    // The masks overlap on purpose: "sys-info.log" matches 0 and 1. "*?x" needs a character before
    // the x, so "yx" matches and "x" does not.
    const char16_t* const masks[] = {u"*.log", u"sys-info*", u"a?c", u"x*a**b*", u"*?x", u"", u"exact"};
    for (std::uint32_t id = 0; id < std::size(masks); ++id) matcher.AddMask(masks[id], id);
    const std::pair<const char16_t*, std::vector<std::uint32_t>> cases[] = {
        {u"a.log", {0}}, {u".log", {0}},  {u"a.LOG", {}},  {u"a.log.bak", {}}, {u"sys-info.log", {0, 1}},
        {u"abc", {2}},   {u"ac", {}},     {u"xaaxb", {3}}, {u"x", {}},         {u"yx", {4}},
        {u"", {5}},      {u"exact", {6}}, {u"a*c", {2}},
    };
    for (const auto& [text, ids] : cases)
        EXPECT_EQ(matcher.Match(text), ids) << testing::PrintToString(std::u16string(text));
    EXPECT_THROW(matcher.AddMask(std::u16string(32769, u'x'), 9), CheckResultFailedException);
}

}  // namespace
}  // namespace tuva
