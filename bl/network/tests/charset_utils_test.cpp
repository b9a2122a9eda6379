#include "bl/network/charset_utils.h"

#include <gtest/gtest.h>

namespace charset_utils {
namespace {

TEST(CharsetTest, ReadsTheCharsetFromTheContentType) {
    const std::pair<const char*, const char*> cases[] = {
        {"text/html; charset=UTF-8", "utf-8"},
        {"text/html;charset= ISO-8859-1 ;q=1", "iso-8859-1"},
        {"text/html; charset=\"UTF-8\"", "\"utf-8\""},
        {"text/html; CHARSET=utf-8", ""},
        {"text/html; charset= ", ""},
        {"text/html", ""},
    };
    for (const auto& [text, charset] : cases) EXPECT_EQ(GetCharsetFromContentType(text), charset) << text;
}

TEST(CharsetTest, ReadsTheCharsetFromMetaTags) {
    const std::pair<const char*, const char*> cases[] = {
        {"<html><meta charset=\"UTF-8\">", "UTF-8"},
        {"<META\nname=x CharSet = koi8-r />", "koi8-r"},
        {"<meta http-equiv=\"Content-Type\" content=\"text/html; charset=windows-1251\">", "windows-1251"},
        {"<meta charset=a charset=b>", "b"},
        {"<meta charset=a charset=\"b c\">", "a"},
        {"<meta charset=><meta charset=utf-8>", "utf-8"},
        {"<meta charset=\"a b\">", ""},
        {"<metal charset=a>", ""},
        {"<meta charset=a", ""},
        {"<meta name=x>charset=a", ""},
        {"", ""},
    };
    for (const auto& [page, charset] : cases) EXPECT_EQ(GetCharsetFromHtmlMeta(page), charset) << page;
    EXPECT_EQ(GetCharsetFromHtmlMeta("<meta " + std::string(1'000'000, 'x') + " charset=a>"), "a");
}

}  // namespace
}  // namespace charset_utils
