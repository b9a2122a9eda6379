#include "tuva/windows/token.h"

#include "testing/machine_fixture.h"
#include "tuva/exception.h"
#include "winapi/machine/accounts.h"
#include "winapi/processes.h"
#include "winapi/sync.h"

namespace tuva::windows {
namespace {

using security::PrincipalId;
using security::WellKnownPrincipal;

struct TokenTest : MachineFixture {
    // Returns the name of the user as whom the thread runs.
    std::u16string Identity() {
        AccessToken token;
        PrincipalId user;
        string8_t sid;
        Check(OpenEffectiveToken(token));
        Check(token.GetUserSid(user));
        Check(security::SidToString(user, sid));
        return machine.accounts().FindSid(sid).value().name;
    }
};

TEST_F(TokenTest, ChangesTheIdentityForAScope) {
    EXPECT_EQ(Identity(), u"SYSTEM");
    {
        const RevertToSelfScope nothingToRevert;
    }
    machine.accounts().RunAs(u"User", [&] {
        machine.Fail("OpenThreadToken", {.error = winapi::ERROR_ACCESS_DENIED});  // retried as the user
        try {
            const RevertToSelfScope self;
            EXPECT_EQ(Identity(), u"SYSTEM");
            {
                const ImpersonationScope caller(self.caller());
                EXPECT_EQ(Identity(), u"User");
            }
            EXPECT_EQ(Identity(), u"SYSTEM");
            throw std::runtime_error("left");
        } catch (const std::runtime_error&) {
        }
        EXPECT_EQ(Identity(), u"User");

        machine.Fail("RevertToSelf", {.error = winapi::ERROR_ACCESS_DENIED});
        EXPECT_THROW(RevertToSelfScope(), CheckResultFailedException);
    });
}

TEST_F(TokenTest, EndsTheProcessWhenTheIdentityCantBeRestored) {
    ::testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_DEATH(machine.accounts().RunAs(u"User",
                                          [&] {
                                              const RevertToSelfScope self;
                                              machine.Fail("ImpersonateLoggedOnUser", {.error = 5});
                                          }),
                 "");
    EXPECT_DEATH(machine.accounts().RunAs(u"User",
                                          [&] {
                                              AccessToken user;
                                              Check(OpenCurrentThreadToken(user));
                                              winapi::RevertToSelf();
                                              const ImpersonationScope scope(user);
                                              machine.Fail("RevertToSelf", {.error = 5});
                                          }),
                 "");
}

TEST_F(TokenTest, FindsTheUserAndAllGroupsInAToken) {
    const struct {
        WellKnownPrincipal principal;
        result_t user, service;
    } cases[] = {
        {WellKnownPrincipal::Administrators, sOk, sOk},  // a deny-only group of the user
        {WellKnownPrincipal::Users, sOk, sFalse},
        {WellKnownPrincipal::LocalSystem, sFalse, sOk},
        {WellKnownPrincipal::Guests, sFalse, sFalse},
    };
    AccessToken user, service;
    machine.accounts().RunAs(u"User", [&] { Check(OpenCurrentThreadToken(user)); });
    EXPECT_EQ(OpenCurrentThreadToken(service), eNotFound);
    Check(OpenEffectiveToken(service));
    for (const auto& [principal, ofUser, ofService] : cases) {
        PrincipalId sid;
        Check(GetWellKnownPrincipalSid(principal, sid));
        EXPECT_EQ(IsTokenMemberOf(sid, user), ofUser);
        EXPECT_EQ(IsTokenMemberOf(sid, service), ofService);
        EXPECT_EQ(IsTokenMemberOf(sid, {}), eInvalidHandle);
        sid.pop_back();
        EXPECT_EQ(IsTokenMemberOf(sid, user), eInvalidArgument);
    }
}

TEST_F(TokenTest, RestoresTheFullRightsOfAdministrators) {
    machine.accounts().AddUser(u"Child");
    const struct {
        const char16_t* user;
        winapi::TOKEN_ELEVATION_TYPE elevation;
        bool isAdministrator;
    } cases[] = {
        {u"User", winapi::TokenElevationTypeLimited, true},
        {u"Administrator", winapi::TokenElevationTypeDefault, true},
        {u"Child", winapi::TokenElevationTypeDefault, false},
    };
    for (const auto& [user, elevation, isAdministrator] : cases) {
        SCOPED_TRACE(::testing::PrintToString(std::u16string(user)));
        AccessToken token, administrator;
        machine.accounts().RunAs(user, [&] { Check(OpenCurrentThreadToken(token)); });
        EXPECT_EQ(GetTokenElevationType(token), elevation);
        EXPECT_EQ(IsAdministratorsMember(token), isAdministrator);
        EXPECT_EQ(IsSystemServiceOrAdministrator(token), isAdministrator ? sOk : sFalse);
        ASSERT_EQ(GetAdministratorToken(nullptr, token, administrator), isAdministrator);
        if (!isAdministrator) continue;
        EXPECT_NE(GetTokenElevationType(administrator), winapi::TokenElevationTypeLimited);
        EXPECT_THROW(GetAdministratorToken(nullptr, token, administrator), CheckFailedException);
    }
    EXPECT_THROW(IsAdministratorsMember({}), std::system_error);

    const std::uint32_t self = winapi::GetCurrentProcessId();
    EXPECT_TRUE(ProcessHasWellKnownSid(self, WellKnownPrincipal::LocalSystem));
    EXPECT_FALSE(ProcessHasWellKnownSid(self, WellKnownPrincipal::Users));
    EXPECT_FALSE(ProcessHasWellKnownSid(self, WellKnownPrincipal{9}));
    EXPECT_FALSE(ProcessHasWellKnownSid(1, WellKnownPrincipal::LocalSystem));
}

TEST_F(TokenTest, UnloadsAProfileOnce) {
    winapi::HANDLE opened;
    ASSERT_TRUE(winapi::OpenProcessToken(winapi::GetCurrentProcess(), winapi::TOKEN_ALL_ACCESS, &opened));
    winapi::PROFILEINFOW profile{.dwSize = sizeof(profile)};
    ASSERT_TRUE(winapi::LoadUserProfileW(opened, &profile));
    {
        AccessToken token(opened, profile.hProfile);
        EXPECT_EQ(token.UnloadProfile(), sOk);
        EXPECT_EQ(token.UnloadProfile(), sOk);
    }
    EXPECT_EQ(machine.Calls("UnloadUserProfile"), 1);
}

}  // namespace
}  // namespace tuva::windows
