#include "tuva/windows/principals.h"

#include <thread>

#include "testing/machine_fixture.h"
#include "tuva/exception.h"
#include "winapi/machine/accounts.h"
#include "winapi/sync.h"

namespace tuva::security {
namespace {

using PrincipalsTest = MachineFixture;

TEST_F(PrincipalsTest, FindsAccountNamesOfAnyLength) {
    machine.facts()->computerName = u"A-NAME-BEYOND-THE-FIRST-BUFFER";
    PrincipalId sid;
    string16_t name;
    winapi::SID_NAME_USE use;
    for (const char16_t* account : {u"BUILTIN\\Administrators", u"A-NAME-BEYOND-THE-FIRST-BUFFER\\User"}) {
        ASSERT_EQ(GetPrincipalIdByName(account, sid, use), sOk);
        EXPECT_EQ(GetPrincipalName(sid, name, use), sOk);
        EXPECT_EQ(name, account);
    }
    ++sid.back();
    EXPECT_TRUE(Failed(GetPrincipalName(sid, name, use)));
}

TEST_F(PrincipalsTest, ReturnsTheSidsOfWellKnownPrincipals) {
    machine.accounts().SetDomainSid("S-1-5-21-1-2-3");
    const char* const expected[] = {"S-1-5-21-1-2-3-500", "S-1-5-21-1-2-3-501", "S-1-1-0",
                                    "S-1-5-32-544",       "S-1-5-32-545",       "S-1-5-32-546",
                                    "S-1-5-18",           "S-1-5-19",           "S-1-5-20"};
    PrincipalId sid;
    string8_t text;
    for (std::uint32_t kind = 0; kind < std::size(expected); ++kind) {
        ASSERT_EQ(GetWellKnownPrincipalSid(WellKnownPrincipal{kind}, sid), sOk);
        ASSERT_EQ(SidToString(sid, text), sOk);
        EXPECT_EQ(text, expected[kind]);
    }
    const PrincipalId before = sid;
    EXPECT_EQ(GetWellKnownPrincipalSid(WellKnownPrincipal{9}, sid), eInvalidArgument);
    EXPECT_EQ(sid, before);
    EXPECT_EQ(GetMachineDomainSid(), "S-1-5-21-1-2-3");
}

TEST_F(PrincipalsTest, CachesTheMachineSidAfterTheFirstSuccess) {
    PrincipalId sid;
    machine.Fail("LookupAccountNameW", {.error = winapi::ERROR_INSUFFICIENT_BUFFER, .times = 5});
    EXPECT_EQ(GetWellKnownPrincipalSid(WellKnownPrincipal::Guest, sid), eOperationCancelled);
    const auto get = [] {
        PrincipalId guest;
        EXPECT_EQ(GetWellKnownPrincipalSid(WellKnownPrincipal::Guest, guest), sOk);
    };
    std::thread other(get);
    get();
    other.join();
    EXPECT_EQ(machine.Calls("LookupAccountNameW"), 6);
}

TEST_F(PrincipalsTest, PrefersTheUserToTheMachineWithTheSameName) {
    const std::string user = machine.accounts().AddUser(u"TestPC");
    const struct {
        std::u16string_view name;
        result_t result;
        std::string sid;
    } cases[] = {
        {u"testpc", sOk, user},
        {u"BUILTIN\\Users", sOk, "S-1-5-32-545"},
        {u"", eInvalidArgument, ""},
        {u"Nobody", windows::ResultCodeFromSystemError(winapi::ERROR_NONE_MAPPED), ""},
    };
    for (const auto& [name, result, sid] : cases) {
        PrincipalId found;
        string16_t text;
        winapi::SID_NAME_USE use;
        EXPECT_EQ(GetPrincipalIdByName(name, found, use), result);
        if (Failed(result)) continue;
        EXPECT_EQ(ConvertPrincipalIdToString(found, text), sOk);
        EXPECT_EQ(std::string(text.begin(), text.end()), sid);
    }
}

TEST_F(PrincipalsTest, GivesAccessToListedPrincipals) {
    AclBuilder builder;
    EXPECT_EQ(builder.Build()->AclSize, 8);
    builder.AddAllowed(WellKnownPrincipal::LocalSystem, winapi::EVENT_ALL_ACCESS);
    builder.AddAllowed(WellKnownPrincipal::Everyone, winapi::SYNCHRONIZE);
    const SecurityAttributes shared(builder.Build());
    const SecurityAttributes own =
        SecurityAttributesForWellKnownSid(winapi::WinLocalSystemSid, 0x1F0003, false);

    const windows::Handle forAll(
        winapi::CreateEventW(shared.get(), winapi::TRUE, winapi::FALSE, u"Global\\Shared"));
    const windows::Handle forSystem(
        winapi::CreateEventW(own.get(), winapi::TRUE, winapi::FALSE, u"Global\\Own"));
    EXPECT_EQ(machine.SecurityOf(u"Global\\Shared").entries,
              (std::vector<winapi::AccessEntry>{
                  {.flags = 3, .mask = winapi::EVENT_ALL_ACCESS, .sid = winapi::kLocalSystem},
                  {.flags = 3, .mask = winapi::SYNCHRONIZE, .sid = winapi::kEveryone}}));
    EXPECT_EQ(machine.SecurityOf(u"Global\\Own").entries,
              (std::vector<winapi::AccessEntry>{{.mask = 0x1F0003, .sid = winapi::kLocalSystem}}));

    EXPECT_EQ(SecurityAttributesForWellKnownSid(winapi::WELL_KNOWN_SID_TYPE{99}, 1, false).get(), nullptr);
    machine.Fail("SetSecurityDescriptorDacl", {.error = winapi::ERROR_INVALID_PARAMETER});
    EXPECT_EQ(SecurityAttributes(builder.Build()).get(), nullptr);
}

TEST_F(PrincipalsTest, ReportsWindowsErrorsForTheMachineSid) {
    const struct {
        const char* function;
        std::string message;
    } cases[] = {
        {"LsaOpenPolicy", "signature_helper Failed to get system object (error 5)"},
        {"LsaQueryInformationPolicy", "signature_helper Failed to get signature secret (error 5)"},
    };
    for (const auto& [function, message] : cases) {
        machine.Fail(function, {.error = winapi::ERROR_ACCESS_DENIED});
        try {
            GetMachineDomainSid();
            ADD_FAILURE() << function;
        } catch (const CheckFailedException& failure) {
            EXPECT_THAT(failure.what(), ::testing::HasSubstr(message));
        }
    }
}

}  // namespace
}  // namespace tuva::security
