/*
 * Checks path patterns in two settings. On a Windows version without case-sensitive folders, the
 * text alone decides. On a newer one, a path that differs from the pattern in case matches only if
 * the file exists.
 */
#include "path_pattern.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/system.h"

namespace bl::product {
namespace {

struct Case {
    std::u16string_view pattern, path;
    bool matches;
};

TEST(PathPatternTest, MatchesNamesAndFoldersWithWildcards) {
    winapi::Machine machine;
    machine.facts().SetVersion(10, 0, 17092);  // too old for case-sensitive folders
    // One "*" stays within a folder, while "**" crosses folders. A "?" needs a character, so
    // "game?.exe" takes "GAME1.EXE" but not "game.exe". Case and the kind of slash don't matter.
    const Case cases[] = {
        {u"C:\\Apps\\**\\game?.exe", u"c:/apps/a/b/GAME1.EXE", true},
        {u"C:\\Apps\\**\\game?.exe", u"C:\\Apps\\a\\game.exe", false},
        {u"C:\\Apps\\*\\game.exe", u"C:\\Apps\\a\\game.exe", true},
        {u"C:\\Apps\\*\\game.exe", u"C:\\Apps\\a\\b\\game.exe", false},
        {u"*?*.exe", u"a.exe", true},  // stars separated by "?" don't cross folders
        {u"*?*.exe", u"a\\b.exe", false},
        {u"*?**.exe", u"a\\b.exe", true},
        {u"*a*a*b", u"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", false},
        {u"C:\\game.exe", u"C:\\game.exe.bak", false},
        {u"", u"", true},
    };
    for (const Case& each : cases)
        EXPECT_EQ(PathPattern(each.pattern).Matches(each.path), each.matches)
            << testing::PrintToString(each.pattern) << " " << testing::PrintToString(each.path);
}

TEST(PathPatternTest, ChecksTheFileWhenFoldersCanBeCaseSensitive) {
    winapi::Machine machine;
    const PathPattern pattern(u"C:\\Games\\*.exe");
    // The spelling fits exactly, so no file is needed.
    EXPECT_TRUE(pattern.Matches(u"C:\\Games\\a.exe"));
    EXPECT_FALSE(pattern.Matches(u"c:/games/a.EXE"));  // no such file
    machine.files().Write(u"C:\\Games\\a.exe", "program");
    // Same path as before, but now the file can be found.
    EXPECT_TRUE(pattern.Matches(u"c:/games/a.EXE"));
}

}  // namespace
}  // namespace bl::product
