/*
 * Sorts relative names into those that stay inside a folder and those that could leave it or name
 * the folder itself.
 */
#include "tuva/outside_name.h"

#include <gtest/gtest.h>

#include "tuva/text.h"

namespace tuva::filesystem {
namespace {

TEST(OutsideNameTest, AcceptsOnlyNamesThatStayInTheFolder) {
    for (const std::u16string_view name :
         {u"x", u"a\\b/c.txt", u"folder/", u"..x\\y..", u"a\\...\\b", u"./x"})
        EXPECT_TRUE(StaysBelow(name)) << text::Utf16ToUtf8(name);
    // A ".." component is refused even after a folder, as in "a\..", but "..x" and "..." are
    // ordinary names.
    for (const std::u16string_view name :
         {u"", u"\\x", u"/x", u"\\\\server\\share\\x", u"C:\\x", u"C:x", u"a\\b:stream", u"..", u"../x",
          u"a\\..", u"a/..\\..\\x", u"a\\../x"})
        EXPECT_FALSE(StaysBelow(name)) << text::Utf16ToUtf8(name);
}

}  // namespace
}  // namespace tuva::filesystem
