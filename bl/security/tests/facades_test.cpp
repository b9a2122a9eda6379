#include "bl/security/facades.h"

#include <cstring>

#include "bl/core/package.h"
#include "smart_card.h"
#include "testing/machine_fixture.h"
#include "winapi/logon.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"

namespace bl::security {

extern const product_platform::ServiceObject kSecurityFacade, kSysInfoFacade;

namespace {

using namespace huxwend_common;
using namespace huxwend_common::tuva_facade;
using namespace tuva;
using ::testing::Contains;
using ::testing::HasSubstr;
using Secret = sensitive_string16_t;
using enum tuva::security::WellKnownPrincipal;

constexpr result_t kLogonFailure = Result(0x8007052E);

struct FacadesTest : MachineFixture {
    FacadesTest() {
        locator->Add(InterfacePtr<ITracer>(tracer));
        facade = kSecurityFacade.create(*locator).As<ISecurityFacade>();
        machine.accounts().AddUser(u"bob", false, u"one");
        machine.accounts().InsertCard({u"R", u"K", u"bob"}, u"1234");
    }

    std::u16string UserOfContext() {
        PrincipalId user;
        string16_t name;
        winapi::SID_NAME_USE use;
        Check(context->GetPrincipal(user));
        Check(tuva::security::GetPrincipalName(user, name, use));
        return std::u16string(name.substr(name.find(u'\\') + 1));
    }
    PrincipalId Known(tuva::security::WellKnownPrincipal kind) {
        PrincipalId principal;
        Check(facade->GetWellKnownPrincipal(kind, principal));
        return principal;
    }

    const InterfacePtr<tuva::testing::Locator> locator = Make<tuva::testing::Locator>();
    InterfacePtr<ISecurityFacade> facade;
    InterfacePtr<ISecurityContext> context;
};

TEST_F(FacadesTest, AcceptsAllFormatsOfALogin) {
    for (const char16_t* login : {u"bob", u".\\bob", u"TESTPC\\bob", u"bob@testpc"}) {
        ASSERT_EQ(facade->LogonDomainUser(login, Secret(u"one"), false, context), sOk);
        EXPECT_EQ(UserOfContext(), u"bob");
    }
    const auto before = context;
    EXPECT_EQ(facade->LogonDomainUser(u"bob", Secret(u"two"), false, context), kLogonFailure);
    EXPECT_EQ(facade->LogonDomainUser(DomainPrincipal{u"bob", u"OTHER"}, Secret(u"one"), false, context),
              kLogonFailure);
    EXPECT_EQ(facade->LogonDomainUser(DomainPrincipal{u"", u"."}, Secret(u"one"), false, context),
              eInvalidArgument);
    EXPECT_EQ(machine.Calls("LogonUserW"), 6);
    EXPECT_EQ(context, before);
}

TEST_F(FacadesTest, KeepsTheProfileLoadedUntilTheContextIsReleased) {
    ASSERT_EQ(facade->LogonDomainUser(DomainPrincipal{u"bob", u""}, Secret(u"one"), context), sOk);
    EXPECT_THAT(machine.OpenHandles(), Contains(HasSubstr("Profile of")));
    context.reset();
    machine.Fail("LoadUserProfileW", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(facade->LogonDomainUser(DomainPrincipal{u"bob", u""}, Secret(u"one"), context), eAccessDenied);
}

TEST_F(FacadesTest, OpensContextsOfThreadsSessionsAndProcesses) {
    ASSERT_EQ(facade->GetProcessSecurityContext(machine.processes().Add({u"C:\\a.exe", u"", 1}), context),
              sOk);
    EXPECT_EQ(UserOfContext(), u"User");
    EXPECT_TRUE(Failed(facade->GetProcessSecurityContext(77, context)));
    EXPECT_TRUE(Failed(facade->GetSessionSecurityContext(7, context)));

    InterfacePtr<ISecurityContext> user;
    ASSERT_EQ(facade->GetSessionSecurityContext(1, user), sOk);
    EXPECT_EQ(user->IsMemberOf(Known(Administrators)), sOk);  // even with a limited token
    EXPECT_EQ(user->IsMemberOf(Known(Guests)), sFalse);
    EXPECT_EQ(user->IsMemberOf({}), eInvalidArgument);

    ASSERT_EQ(user->Impersonate(), sOk);
    EXPECT_EQ(facade->GetCurrentThreadEffectiveSecurityContext(context), sOk);
    ASSERT_EQ(user->RevertImpersonation(), sOk);
    EXPECT_EQ(UserOfContext(), u"User");
    EXPECT_EQ(facade->GetCurrentThreadEffectiveSecurityContext(context), sOk);
    EXPECT_EQ(UserOfContext(), u"SYSTEM");

    EXPECT_EQ(facade->ComparePrincipals(Known(Users), Known(Users)), sOk);
    EXPECT_EQ(facade->ComparePrincipals(Known(Users), Known(Guests)), sFalse);
    EXPECT_EQ(facade->ComparePrincipals({}, {}), eInvalidArgument);
}

TEST_F(FacadesTest, BuildsTheRecordOfACertificateLogon) {
    const SecureBytes block = BuildCertificateLogonRecord(u"R", u"K", u"1234");
    const std::uint32_t logon[] = {13, 0x20000, 40, 0x20000, 42, 0xA0008, 44, 0, 134, 54};
    const std::uint32_t provider[] = {134, 1, 0, 0, 0, 1, 0, 1, 3, 5};
    constexpr char16_t kPin[] = u"\0\0001234",
                       kTexts[] = u"\0R\0K\0Microsoft Base Smart Card Crypto Provider";
    ASSERT_EQ(block.size(), 188u);
    EXPECT_EQ(std::memcmp(&block[0], logon, 40), 0);
    EXPECT_EQ(std::memcmp(&block[40], kPin, 14), 0);
    EXPECT_EQ(std::memcmp(&block[54], provider, 40), 0);
    EXPECT_EQ(std::memcmp(&block[94], kTexts, 94), 0);
    EXPECT_EQ(BuildCertificateLogonRecord(u"R", u"K", std::u16string(40'000, u'1')).size(),
              94u + 65'533 + 86);
}

TEST_F(FacadesTest, RejectsMalformedRecordsOfCertificateLogons) {
    winapi::HANDLE lsa;
    winapi::ULONG mode, package;
    const winapi::LSA_STRING kerberos{8, 9, "Kerberos"}, other{4, 5, "NTLM"};
    ASSERT_EQ(winapi::LsaRegisterLogonProcess(&other, &lsa, &mode), 0);
    EXPECT_NE(winapi::LsaLookupAuthenticationPackage(lsa, &other, &package), 0);
    ASSERT_EQ(winapi::LsaLookupAuthenticationPackage(lsa, &kerberos, &package), 0);
    const auto logOn = [&](const SecureBytes& record) {
        void* profile;
        winapi::ULONG size;
        winapi::LUID id;
        tuva::windows::Handle token;
        winapi::QUOTA_LIMITS quotas;
        winapi::NTSTATUS subStatus;
        const winapi::NTSTATUS status =
            winapi::LsaLogonUser(lsa, &other, winapi::Interactive, package, record.data(),
                                 static_cast<winapi::ULONG>(record.size()), nullptr, nullptr, &profile, &size,
                                 &id, token.Put(), &quotas, &subStatus);
        winapi::LsaFreeReturnBuffer(profile);
        return static_cast<std::uint32_t>(status);
    };
    const SecureBytes good = BuildCertificateLogonRecord(u"R", u"K", u"1234");
    EXPECT_EQ(logOn(good), 0u);
    EXPECT_EQ(logOn(BuildCertificateLogonRecord(u"R", u"K", u"1235")), 0xC000006D);
    for (auto end = good.begin(); end != good.end(); ++end) EXPECT_EQ(logOn({good.begin(), end}), 0xC000000D);
    for (const int field : {0, 20, 24, 32, 36, 54, 82, 86, 90}) {
        SecureBytes bad = good;
        std::memset(&bad[field], 0xFF, 4);
        EXPECT_EQ(logOn(bad), 0xC000000D) << field;
    }
    winapi::LsaDeregisterLogonProcess(lsa);
}

TEST_F(FacadesTest, TriesALocalSmartCardLogonThenARemoteOne) {
    machine.accounts().InsertCard({u"R", u"Remote", u"User", {10}}, u"99");
    ASSERT_EQ(facade->LogonSmartCard(u"R", u"K", Secret(u"1234"), context), sOk);
    EXPECT_EQ(UserOfContext(), u"bob");
    EXPECT_EQ(machine.Calls("LsaLogonUser"), 1);
    ASSERT_EQ(facade->LogonSmartCard(u"R", u"Remote", Secret(u"99"), context), sOk);
    EXPECT_EQ(UserOfContext(), u"User");
    EXPECT_THAT(tracer->lines(), Contains("LsaLogonUser returned. Status: 1385, substatus: 0"));

    EXPECT_TRUE(Failed(facade->LogonSmartCard(u"R", u"K", Secret(u"99"), context)));
    EXPECT_THAT(tracer->lines(),
                Contains(HasSubstr("LsaLogonUser (RemoteInteractive) failed. Status: 1326, substatus: 0")));
    EXPECT_TRUE(Failed(facade->LogonSmartCard(u"Other", u"K", Secret(u"1234"), context)));
    for (const char* function :
         {"LsaRegisterLogonProcess", "LsaLookupAuthenticationPackage", "AllocateLocallyUniqueId"}) {
        machine.Fail(function, {.error = winapi::ERROR_ACCESS_DENIED});
        EXPECT_TRUE(Failed(facade->LogonSmartCard(u"R", u"K", Secret(u"1234"), context))) << function;
    }
}

struct SysInfoTest : MachineFixture, ::testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, SysInfoTest, ::testing::Bool());

TEST_P(SysInfoTest, TreatsServersInstalledAsClientsAsClients) {
    const bool asClient = GetParam();
    machine.facts()->version.wProductType = 3;
    machine.registry().SetText(u"HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion", u"InstallationType",
                               asClient ? u"Client" : u"Server");
    const auto facade = kSysInfoFacade.create(*Make<tuva::testing::Locator>()).As<ISysInfoFacade>();
    sys_info::OsInfo info;
    bool multiSession = !asClient;
    EXPECT_EQ(facade->GetOsInfo(info), sOk);
    EXPECT_EQ(facade->IsMultiSessionClient(multiSession), sOk);
    EXPECT_EQ(info.isServer, asClient ? 0u : 1u);
    EXPECT_EQ(multiSession, asClient);
}

}  // namespace
}  // namespace bl::security
