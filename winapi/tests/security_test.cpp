/*
 * These tests check how accounts, access lists, tokens and privileges behave on a simulated
 * machine. They prepare users and registry hives through the machine's own interface, act through
 * the Win32 calls, and switch identity either for the length of a RunAs callback or by
 * impersonating a token on the current thread. Identity is state of the thread, so what a call may
 * do or which hive it opens depends on the steps before it. The fixture checks at the end that the
 * handles have been closed.
 */
#include "winapi/security.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

#include "access.h"
#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/registry.h"
#include "winapi/registry.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

struct SecurityTest : testing::Test {
    ~SecurityTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }

    // Returns a null handle when the thread has no token, leaving the reason in GetLastError.
    // Otherwise the caller owns the handle.
    HANDLE ThreadToken(DWORD access = TOKEN_ALL_ACCESS) {
        HANDLE token{};
        OpenThreadToken(GetCurrentThread(), access, TRUE, &token);
        return token;
    }

    Machine machine;
};

TEST_F(SecurityTest, FindsAccountsByNameAndSid) {
    const std::string domain = machine.accounts().DomainSid();
    // A user with the same name as the computer makes the bare name ambiguous. It must resolve to
    // the computer's domain, and only the qualified form TESTPC\TESTPC reaches the user.
    machine.accounts().AddUser(u"TESTPC");
    const struct {
        std::u16string name, domain;
        std::string sid;  // empty: unknown account
        SID_NAME_USE use{};
    } cases[] = {
        {u"testpc", u"TESTPC", domain, SidTypeDomain},
        {u"TESTPC\\TESTPC", u"TESTPC", domain + "-1002", SidTypeUser},
        {u"TestPC\\user", u"TESTPC", domain + "-1001", SidTypeUser},
        {u"Administrator", u"TESTPC", domain + "-500", SidTypeUser},
        {u"BUILTIN\\Users", u"BUILTIN", kUsers, SidTypeAlias},
        {u"Everyone", u"", kEveryone, SidTypeWellKnownGroup},
        {u"OTHER\\User", u"", ""},
        {u"Nobody", u"", ""},
    };
    for (const auto& [name, domainName, sid, use] : cases) {
        SCOPED_TRACE(testing::PrintToString(name));
        std::array<BYTE, SECURITY_MAX_SID_SIZE> bytes;
        DWORD sidSize = 0, domainSize = 0;
        SID_NAME_USE found;
        // Without buffers the call cannot succeed, so the error separates an unknown name from a
        // known one, and for a known one the required sizes are filled in.
        EXPECT_FALSE(
            LookupAccountNameW(nullptr, name.c_str(), nullptr, &sidSize, nullptr, &domainSize, &found));
        EXPECT_EQ(GetLastError(), sid.empty() ? ERROR_NONE_MAPPED : ERROR_INSUFFICIENT_BUFFER);
        if (sid.empty()) continue;
        // The size asked for includes the terminator, while the size after success does not. For
        // Everyone, whose domain is empty, it is 1 here and 0 after the second call.
        EXPECT_EQ(domainSize, domainName.size() + 1);

        // The filler makes it visible if the call leaves part of the domain name unwritten.
        std::u16string text(domainSize, u'x');
        ASSERT_TRUE(LookupAccountNameW(nullptr, name.c_str(), bytes.data(), &sidSize, text.data(),
                                       &domainSize, &found));
        EXPECT_EQ(SidText(bytes.data()), sid);
        EXPECT_EQ(text.substr(0, domainSize), domainName);
        EXPECT_EQ(found, use);

        std::array<WCHAR, 257> account;
        std::array<WCHAR, 16> accountDomain;
        DWORD accountSize = account.size();
        domainSize = accountDomain.size();
        // Goes back from the SID just received to a name, which must again lead to an account the
        // machine knows.
        ASSERT_TRUE(LookupAccountSidW(nullptr, bytes.data(), account.data(), &accountSize,
                                      accountDomain.data(), &domainSize, &found));
        EXPECT_TRUE(machine.accounts().Find(account.data()));
        EXPECT_EQ(accountDomain.data(), domainName);
    }
}

TEST_F(SecurityTest, GrantsAccessOnlyToUsersInTheAccessList) {
    std::array<BYTE, SECURITY_MAX_SID_SIZE> system;
    DWORD sidSize = system.size();
    ASSERT_TRUE(CreateWellKnownSid(WinLocalSystemSid, nullptr, system.data(), &sidSize));
    // Room for exactly one entry: 8 bytes for its header and mask plus 12 for a SID with a single
    // sub-authority. The second, identical entry therefore no longer fits. The alignment is needed
    // because the bytes are used as an ACL.
    alignas(ACL) std::array<BYTE, sizeof(ACL) + 8 + 12> buffer;
    auto* const acl = reinterpret_cast<ACL*>(buffer.data());
    ASSERT_TRUE(InitializeAcl(acl, buffer.size(), ACL_REVISION));
    EXPECT_TRUE(AddAccessAllowedAce(acl, ACL_REVISION, EVENT_ALL_ACCESS, system.data()));
    EXPECT_FALSE(AddAccessAllowedAce(acl, ACL_REVISION, EVENT_ALL_ACCESS, system.data()));
    EXPECT_EQ(GetLastError(), ERROR_ALLOTTED_SPACE_EXCEEDED);

    SECURITY_DESCRIPTOR descriptor;
    InitializeSecurityDescriptor(&descriptor, SECURITY_DESCRIPTOR_REVISION);
    // The descriptor stores only a pointer to the list, so the buffer has to live until the event
    // has been created.
    SetSecurityDescriptorDacl(&descriptor, TRUE, acl, FALSE);
    const SECURITY_ATTRIBUTES attributes{sizeof(attributes), &descriptor, FALSE};
    const HANDLE event = CreateEventW(&attributes, TRUE, FALSE, u"Global\\Guarded");

    EXPECT_EQ(machine.SecurityOf(u"Global\\Guarded").entries,
              (std::vector<AccessEntry>{{.mask = EVENT_ALL_ACCESS, .sid = kLocalSystem}}));
    // The list names only the local system account, so any other user is refused even for
    // SYNCHRONIZE. The service can open the event again because it runs as that account.
    machine.accounts().RunAs(u"User", [] {
        EXPECT_EQ(OpenEventW(SYNCHRONIZE, FALSE, u"Global\\Guarded"), HANDLE{});
        EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    });
    const HANDLE again = OpenEventW(SYNCHRONIZE, FALSE, u"Global\\Guarded");
    EXPECT_NE(again, HANDLE{});
    CloseHandle(again);
    CloseHandle(event);
}

TEST_F(SecurityTest, ImpersonatesAUserUntilTheThreadReverts) {
    // Tells whose hive is current by the name of its first subkey. An empty string would mean a
    // hive without subkeys, and "none" that no hive could be opened.
    const auto hive = [] {
        HKEY key;
        if (RegOpenCurrentUser(KEY_READ, &key) != 0) return std::u16string(u"none");
        WCHAR name[64] = u"";
        DWORD size = std::size(name);
        RegEnumKeyExW(key, 0, name, &size, nullptr, nullptr, nullptr, nullptr);
        RegCloseKey(key);
        return std::u16string(name);
    };
    // Each hive gets a subkey of its own as a marker, Service for the service and Person for the
    // user, so that the helper can tell them apart.
    machine.registry().Create(u"HKU\\S-1-5-18\\Service");
    machine.accounts().RunAs(u"User", [] {
        HKEY user, person;
        ASSERT_EQ(RegOpenCurrentUser(KEY_WRITE, &user), 0);
        RegCreateKeyExW(user, u"Person", 0, nullptr, 0, KEY_READ, nullptr, &person, nullptr);
        RegCloseKey(person);
        RegCloseKey(user);
    });

    HANDLE token{};
    // The thread has the user's token only during the callback, so the handle must be taken there
    // and kept for later.
    machine.accounts().RunAs(u"User", [&] { token = ThreadToken(TOKEN_QUERY | TOKEN_IMPERSONATE); });
    EXPECT_EQ(hive(), u"Service");
    ASSERT_TRUE(ImpersonateLoggedOnUser(token));
    // The impersonation does not depend on this handle; the thread keeps acting as the user after
    // it is closed.
    CloseHandle(token);
    EXPECT_EQ(hive(), u"Person");
    // Logging off unloads the user's hive although the thread is still impersonating. Logging on
    // again, even to another session, brings it back with its contents.
    machine.accounts().LogOff(1);
    EXPECT_EQ(hive(), u"none");
    machine.accounts().LogOn(u"User", 2);
    EXPECT_EQ(hive(), u"Person");
    ASSERT_TRUE(RevertToSelf());
    EXPECT_EQ(hive(), u"Service");
    // After reverting there is no thread token, so no handle is returned that would have to be
    // closed.
    EXPECT_EQ(ThreadToken(), HANDLE{});
    EXPECT_EQ(GetLastError(), ERROR_NO_TOKEN);
}

TEST_F(SecurityTest, LinksTheLimitedTokenOfAnAdministratorToTheFullOne) {
    const auto administrators = [](HANDLE token) {
        DWORD size = 0;
        // The first call only asks for the size and is expected to fail. The buffer is made of
        // 64-bit units so that it is aligned for TOKEN_GROUPS, and the extra unit makes up for the
        // division rounding down: 20 bytes give 3 units, or 24 bytes.
        GetTokenInformation(token, TokenGroups, nullptr, 0, &size);
        EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
        const auto buffer = std::make_unique<std::uint64_t[]>(size / 8 + 1);
        EXPECT_TRUE(GetTokenInformation(token, TokenGroups, buffer.get(), size, &size));
        const auto* groups = reinterpret_cast<const TOKEN_GROUPS*>(buffer.get());
        for (DWORD i = 0; i < groups->GroupCount; ++i)
            if (SidText(groups->Groups[i].Sid) == kAdministrators) return groups->Groups[i].Attributes;
        // Stands for a token that does not list the group at all, which differs from listing it
        // for denial only.
        return DWORD{0};
    };
    const auto elevation = [](HANDLE token) {
        TOKEN_ELEVATION_TYPE type{};
        DWORD size;
        EXPECT_TRUE(GetTokenInformation(token, TokenElevationType, &type, sizeof(type), &size));
        return type;
    };
    HANDLE limited{};
    machine.accounts().RunAs(u"User", [&] { limited = ThreadToken(); });
    TOKEN_LINKED_TOKEN full;
    DWORD size;
    // The linked token arrives as a new handle that has to be closed separately from the limited
    // one.
    ASSERT_TRUE(GetTokenInformation(limited, TokenLinkedToken, &full, sizeof(full), &size));
    EXPECT_EQ(elevation(limited), TokenElevationTypeLimited);
    // An exact comparison, because in the limited token the group may serve only to deny access
    // and must not be enabled as well.
    EXPECT_EQ(administrators(limited), SE_GROUP_USE_FOR_DENY_ONLY);
    EXPECT_EQ(elevation(full.LinkedToken), TokenElevationTypeFull);
    EXPECT_TRUE(administrators(full.LinkedToken) & SE_GROUP_ENABLED);
    CloseHandle(limited);
    CloseHandle(full.LinkedToken);

    HANDLE service;
    // INVALID_HANDLE_VALUE has the same value as the pseudo handle for the current process. The
    // service's token is not one of a pair, so asking for its counterpart fails.
    ASSERT_TRUE(OpenProcessToken(INVALID_HANDLE_VALUE, TOKEN_QUERY, &service));
    EXPECT_FALSE(GetTokenInformation(service, TokenLinkedToken, &full, sizeof(full), &size));
    EXPECT_EQ(GetLastError(), ERROR_NO_SUCH_LOGON_SESSION);
    CloseHandle(service);
}

TEST_F(SecurityTest, EnablesOnlyHeldPrivileges) {
    const auto enable = [](const WCHAR* name) {
        HANDLE token;
        EXPECT_TRUE(OpenProcessToken(INVALID_HANDLE_VALUE, TOKEN_ADJUST_PRIVILEGES, &token));
        TOKEN_PRIVILEGES wanted{1, {{{}, SE_PRIVILEGE_ENABLED}}};
        EXPECT_TRUE(LookupPrivilegeValueW(nullptr, name, &wanted.Privileges[0].Luid));
        EXPECT_TRUE(AdjustTokenPrivileges(token, FALSE, &wanted, 0, nullptr, nullptr));
        // AdjustTokenPrivileges succeeds even if the privilege is missing, so the result is in the
        // last error. It is read before CloseHandle, which could change it.
        const DWORD error = GetLastError();
        CloseHandle(token);
        return error;
    };
    // Neither TRUE nor FALSE, so the check below shows that the call wrote the earlier state. That
    // state is TRUE because the line before it had already enabled the privilege.
    BYTE before = 9;
    EXPECT_EQ(enable(u"SeDebugPrivilege"), 0);
    EXPECT_EQ(RtlAdjustPrivilege(SE_DEBUG_PRIVILEGE, TRUE, FALSE, &before), 0);
    EXPECT_EQ(before, TRUE);
    EXPECT_EQ(static_cast<DWORD>(RtlAdjustPrivilege(SE_DEBUG_PRIVILEGE + 64, TRUE, FALSE, &before)),
              0xC0000061);
    // Once the service has lost the privilege, the two routes report it differently: one succeeds
    // with ERROR_NOT_ALL_ASSIGNED as last error, the other returns the same failure status as for
    // an unknown privilege number.
    machine.accounts().TakeFromService(u"SeDebugPrivilege");
    EXPECT_EQ(enable(u"SeDebugPrivilege"), ERROR_NOT_ALL_ASSIGNED);
    EXPECT_EQ(static_cast<DWORD>(RtlAdjustPrivilege(SE_DEBUG_PRIVILEGE, TRUE, FALSE, &before)), 0xC0000061);
}

}  // namespace
}  // namespace winapi
