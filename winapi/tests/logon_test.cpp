#include "winapi/logon.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"

namespace winapi {
namespace {

TEST(LogonTest, ConvertsOnlyValidSidTexts) {
    Machine machine;
    PSID sid;
    ASSERT_TRUE(ConvertStringSidToSidW(u"S-1-5-32-544", &sid));
    EXPECT_EQ(GetLengthSid(sid), 16u);
    LocalFree(sid);
    for (const char16_t* text :
         {u"", u"BA", u"S-1-", u"S-1-5-", u"S-1-5-x", u"S-2-5-18", u"S-1-5-4294967296"}) {
        EXPECT_FALSE(ConvertStringSidToSidW(text, &sid));
        EXPECT_EQ(GetLastError(), 1337u);
    }
}

TEST(LogonTest, KeepsAccountsBetweenRuns) {
    const std::filesystem::path root = testing::TempDir() + "vesp-accounts-" + std::to_string(getpid());
    std::string bob;
    {
        Machine first({.root = root});
        bob = first.accounts().AddUser(u"b:ob", false, u"one");
        first.accounts().SetPassword(u"Administrator", u"two");
    }
    {
        Machine second({.root = root});
        Accounts& accounts = second.accounts();
        EXPECT_EQ(accounts.Find(u"b:ob").value().sid, bob);
        EXPECT_TRUE(accounts.HasPassword(u"B:ob", u"one"));
        EXPECT_FALSE(accounts.HasPassword(u"b:ob", u"two"));
        EXPECT_TRUE(accounts.HasPassword(u"Administrator", u"two"));
        EXPECT_FALSE(accounts.HasPassword(u"User", u""));
        EXPECT_TRUE(accounts.AddUser(u"eve").ends_with("-1003"));
    }
    std::filesystem::remove_all(root);
}

}  // namespace
}  // namespace winapi
