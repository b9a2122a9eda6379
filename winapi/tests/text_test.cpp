#include "text.h"

#include <gtest/gtest.h>

namespace winapi {
namespace {

TEST(TextTest, ReplacesOnlyInvalidBytes) {
    const std::pair<std::string_view, std::u16string_view> cases[] = {
        {"Caf\xE9 12", u"Caf\xFFFD 12"},       {"Caf\xC3\xA9 12", u"Caf\xE9 12"},
        {"a\xC0\xAF", u"a\xFFFD\xFFFD"},       {"a\xC3", u"a\xFFFD"},
        {"\xF0\x9F\x98\x80", u"\xD83D\xDE00"}, {"\xF8\x80", u"\xFFFD\xFFFD"},
        {"\xED\xA0\x80", u"\xD800"},  // half of a surrogate pair, as ToUtf8 writes it
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(ToUtf16(text), expected) << text;
}

}  // namespace
}  // namespace winapi
