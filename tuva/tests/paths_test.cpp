/*
 * Checks how a path is matched against a wildcard mask, with a table of cases and one long input.
 * The name after the last separator and the folder before it follow different rules. Flags extend
 * the folder comparison to deeper levels, treat the whole mask as a folder, or skip a device
 * prefix on one side.
 */
#include "tuva/paths.h"

#include <gtest/gtest.h>

#include "tuva/text.h"

namespace tuva::filesystem {
namespace {

// Case is ignored beyond ASCII too, and a slash equals a backslash. "*.*" accepts a name without a
// dot, but "x.*" does not accept "x".
TEST(PathMaskTest, ComparesFoldersAndNamesSeparately) {
    constexpr std::uint8_t kBelow = kInSubdirectories, kFolder = kDirectoryMask;
    // In an absolute mask, folder text after the first wildcard does not count: "?:\Dir\x" accepts
    // "D:\else\x", and "C:\Users\*\Dir\x" needs only the start "C:\Users\".
    const struct {
        // A relative mask folder must equal whole components at the end of the path's folder, so
        // "sub" does not match "xsub". With kBelow it may also stand further up, as in
        // "C:\sub\xsub\x.txt".
        std::u16string_view path, mask;
        // With kFolder alone, "C:\Dir" matches just that folder; adding kBelow includes what lies
        // deeper, but not "C:\Dirty".
        std::uint8_t flags;
        bool matches;
    } cases[] = {
        // Names
        {u"D:\\dir\\file.MSP", u"*.msp", 0, true},
        {u"D:\\dir\\file.msp.bak", u"*.msp", 0, false},
        {u"D:\\a.msp\\file", u"*.msp*", 0, false},
        {u"C:\u00E4b", u"\u00C4?", 0, true},
        {u"x", u"*.*", 0, true},
        {u"x", u"x.*", 0, false},
        {u"x", u"x.", 0, false},
        {u"", u"*", kBelow, false},
        {u"C:\\Dir\\", u"*", kBelow, false},
        {u"C:\\Dir\\", u"C:\\Dir\\*", 0, false},
        {u"C:\\Dir\\", u"C:\\Dir\\*", kBelow, true},
        // Absolute folders
        {u"c:/windows/x.sys", u"C:\\Windows\\*", 0, true},
        {u"C:\\Windows\\drivers\\x.sys", u"C:\\Windows\\*", 0, false},
        {u"C:\\Windows\\drivers\\x.sys", u"C:\\Windows\\*", kBelow, true},
        {u"C:\\Windowz\\x.sys", u"C:\\Windows\\*", kBelow, false},
        {u"C:\\x.sys", u"C:\\Windows\\*", kBelow, false},
        {u"D:\\else\\x", u"?:\\Dir\\x", 0, true},
        {u"some\\else\\x", u"?:\\Dir\\x", 0, false},
        {u"C:\\Users\\Ann\\else\\x", u"C:\\Users\\*\\Dir\\x", 0, true},
        {u"C:\\Other\\Ann\\else\\x", u"C:\\Users\\*\\Dir\\x", 0, false},
        // Relative folders
        {u"C:\\a\\sub\\x.txt", u"sub\\*.txt", 0, true},
        {u"sub\\x.txt", u"sub\\*.txt", 0, true},
        {u"C:\\a\\xsub\\x.txt", u"sub\\*.txt", kBelow, false},
        {u"C:\\sub\\xsub\\x.txt", u"sub\\*.txt", 0, false},
        {u"C:\\sub\\xsub\\x.txt", u"sub\\*.txt", kBelow, true},
        {u"C:\\sub\\x.txt", u"s*\\*.txt", kBelow, false},
        // Masks that are a folder
        {u"C:\\Dir", u"C:\\Dir", kFolder, true},
        {u"C:\\Dir\\x.exe", u"C:\\Dir", kFolder, false},
        {u"C:\\Dir\\deeper\\y.exe", u"C:\\Dir", kFolder | kBelow, true},
        {u"C:\\Dirty", u"C:\\Dir", kFolder, false},
        {u"C:\\Dirty\\x.exe", u"C:\\Dir", kFolder | kBelow, false},
        {u"C:\\a\\sub\\x", u"sub", kFolder | kBelow, true},
        {u"C:\\a\\subway\\x", u"sub", kFolder | kBelow, false},
        // Prefixes
        {u"\\\\?\\C:\\Dir\\x", u"C:\\Dir\\x", 0, false},
        {u"\\\\?\\C:\\Dir\\x", u"C:\\Dir\\x", kSkipPathPrefix, true},
        {u"C:\\Dir\\x", u"\\\\.\\C:\\Dir\\x", kSkipMaskPrefix, true},
        {u"\\\\?\\", u"*", kSkipPathPrefix, false},
    };
    for (const auto& [path, mask, flags, matches] : cases)
        EXPECT_EQ(MatchPathWithMask(path, mask, flags), matches)
            << text::Utf16ToUtf8(path) << " against " << text::Utf16ToUtf8(mask) << ", " << int{flags};
}

TEST(PathMaskTest, MatchesLongNamesQuicklyDespiteManyStars) {
    std::u16string mask;
    for (int star = 0; star < 100; ++star) mask += u"*a";
    // The name contains no b, so the match must fail. A matcher that went back to each earlier
    // star would try an enormous number of combinations first.
    EXPECT_FALSE(MatchPathWithMask(std::u16string(32'000, u'a'), mask + u"b"));
}

}  // namespace
}  // namespace tuva::filesystem
