#include "tuva/windows/principals.h"

#include <memory>

#include "tuva/exception.h"
#include "tuva/text.h"
#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/modules.h"
#include "winapi/system.h"

namespace tuva::security {
namespace {

using windows::ResultCodeFromLastError;

PrincipalId MakeSid(std::uint8_t authority, std::initializer_list<std::uint32_t> parts) {
    PrincipalId sid{1, static_cast<std::uint8_t>(parts.size()), 0, 0, 0, 0, 0, authority};
    for (const std::uint32_t part : parts)
        for (int shift = 0; shift < 32; shift += 8) sid.push_back(static_cast<std::uint8_t>(part >> shift));
    return sid;
}

// The machine's SID is that of the account with the computer's name.
PrincipalId GetComputerSid() {
    static winapi::PerProcess<PrincipalId> known;
    return known.Get([] {
        constexpr int kAttempts = 5;
        winapi::WCHAR computer[16];
        winapi::DWORD size = std::size(computer);
        if (!winapi::GetComputerNameW(computer, &size)) throw SystemException(ResultCodeFromLastError());
        PrincipalId sid;
        winapi::SID_NAME_USE use;
        const result_t found = LookUpAccount(computer, kAttempts, sid, use);
        if (Failed(found)) throw ResultCodeException(found);
        return sid;
    });
}

result_t GetAccountOfMachine(winapi::WELL_KNOWN_SID_TYPE type, PrincipalId& sid) {
    return Guarded(ModuleTracer(), [&] {
        const PrincipalId computer = GetComputerSid();
        PrincipalId account(winapi::SECURITY_MAX_SID_SIZE);
        auto size = static_cast<winapi::DWORD>(account.size());
        if (!winapi::CreateWellKnownSid(type, computer.data(), account.data(), &size))
            return ResultCodeFromLastError();
        account.resize(winapi::GetLengthSid(account.data()));
        sid = std::move(account);
        return sOk;
    });
}

}  // namespace

result_t GetWellKnownPrincipalSid(WellKnownPrincipal kind, PrincipalId& sid) {
    constexpr std::uint8_t kWorld = 1, kNt = 5;
    constexpr std::uint32_t kBuiltin = 32;
    switch (kind) {
        case WellKnownPrincipal::Administrator:
            return GetAccountOfMachine(winapi::WinAccountAdministratorSid, sid);
        case WellKnownPrincipal::Guest:
            return GetAccountOfMachine(winapi::WinAccountGuestSid, sid);
        case WellKnownPrincipal::Everyone:
            return sid = MakeSid(kWorld, {0}), sOk;
        case WellKnownPrincipal::Administrators:
            return sid = MakeSid(kNt, {kBuiltin, 544}), sOk;
        case WellKnownPrincipal::Users:
            return sid = MakeSid(kNt, {kBuiltin, 545}), sOk;
        case WellKnownPrincipal::Guests:
            return sid = MakeSid(kNt, {kBuiltin, 546}), sOk;
        case WellKnownPrincipal::LocalSystem:
            return sid = MakeSid(kNt, {18}), sOk;
        case WellKnownPrincipal::LocalService:
            return sid = MakeSid(kNt, {19}), sOk;
        case WellKnownPrincipal::NetworkService:
            return sid = MakeSid(kNt, {20}), sOk;
    }
    return eInvalidArgument;
}

// Domain names have no fixed limit, so this retries with the size that Windows requests.
result_t LookUpAccount(std::u16string_view name, int attempts, PrincipalId& sid, winapi::SID_NAME_USE& use) {
    PrincipalId found(winapi::SECURITY_MAX_SID_SIZE);
    string16_t domain(16, u'\0');
    for (; attempts > 0; --attempts) {
        auto sidSize = static_cast<winapi::DWORD>(found.size());
        auto domainSize = static_cast<winapi::DWORD>(domain.size());
        if (winapi::LookupAccountNameW(nullptr, string16_t(name).c_str(), found.data(), &sidSize,
                                       domain.data(), &domainSize, &use)) {
            found.resize(winapi::GetLengthSid(found.data()));
            sid = std::move(found);
            return sOk;
        }
        if (winapi::GetLastError() != winapi::ERROR_INSUFFICIENT_BUFFER) return ResultCodeFromLastError();
        domain.resize(domainSize);
    }
    return eOperationCancelled;
}

result_t GetPrincipalIdByName(std::u16string_view name, PrincipalId& sid, winapi::SID_NAME_USE& use) {
    constexpr int kAttempts = 7;
    if (name.empty()) return eInvalidArgument;
    const result_t found = LookUpAccount(name, kAttempts, sid, use);
    if (Failed(found) || name.find(u'\\') != std::u16string_view::npos) return found;
    if (use != winapi::SidTypeDomain && use != winapi::SidTypeComputer) return found;
    return LookUpAccount(string16_t(name) + u'\\' + string16_t(name), kAttempts, sid, use);
}

result_t GetPrincipalName(const PrincipalId& sid, string16_t& name, winapi::SID_NAME_USE& use) {
    return Guarded(ModuleTracer(), [&] {
        for (winapi::DWORD accountSize = 257, domainSize = 16;;) {
            string16_t account(accountSize, u'\0'), domain(domainSize, u'\0');
            if (winapi::LookupAccountSidW(nullptr, sid.data(), account.data(), &accountSize, domain.data(),
                                          &domainSize, &use))
                return name = domain.substr(0, domainSize) + u'\\' + account.substr(0, accountSize), sOk;
            if (winapi::GetLastError() != winapi::ERROR_INSUFFICIENT_BUFFER) return ResultCodeFromLastError();
            // For a text that fits, Windows returns the size without the terminator.
            ++accountSize, ++domainSize;
        }
    });
}

result_t ConvertPrincipalIdToString(const PrincipalId& sid, string16_t& text) {
    winapi::WCHAR* converted = nullptr;
    if (!winapi::ConvertSidToStringSidW(sid.data(), &converted)) return ResultCodeFromLastError();
    const windows::LocalPtr<winapi::WCHAR> owner(converted);
    text = converted;
    return sOk;
}

result_t SidToString(const PrincipalId& sid, string8_t& text) {
    char* converted = nullptr;
    if (!winapi::ConvertSidToStringSidA(sid.data(), &converted)) return ResultCodeFromLastError();
    const windows::LocalPtr<char> owner(converted);
    text = converted;
    return sOk;
}

string8_t GetMachineDomainSid() {
    constexpr winapi::DWORD kReadAndViewLocalInformation = 0x00020001;
    const auto check = [](winapi::NTSTATUS status, std::string_view failure) {
        if (status >= 0) return;
        const string8_t code = ToString(winapi::LsaNtStatusToWinError(status), {.base = 16});
        throw CheckFailedException(std::string(failure).append(" (error ").append(code).append(")"));
    };
    struct Policy {
        winapi::LSA_HANDLE handle{};
        winapi::POLICY_ACCOUNT_DOMAIN_INFO* domain = nullptr;
        ~Policy() {
            if (domain) winapi::LsaFreeMemory(domain);
            if (handle != winapi::LSA_HANDLE{}) winapi::LsaClose(handle);
        }
    } policy;
    const winapi::OBJECT_ATTRIBUTES attributes{.Length = sizeof(attributes)};
    check(winapi::LsaOpenPolicy(nullptr, &attributes, kReadAndViewLocalInformation, &policy.handle),
          "signature_helper Failed to get system object");
    void* buffer = nullptr;
    check(winapi::LsaQueryInformationPolicy(policy.handle, winapi::PolicyAccountDomainInformation, &buffer),
          "signature_helper Failed to get signature secret");
    policy.domain = static_cast<winapi::POLICY_ACCOUNT_DOMAIN_INFO*>(buffer);

    const auto* sid = static_cast<const std::uint8_t*>(policy.domain->DomainSid);
    string8_t text;
    std::ignore = SidToString(PrincipalId(sid, sid + winapi::GetLengthSid(sid)), text);
    return text;
}

void AclBuilder::AddAllowed(WellKnownPrincipal kind, std::uint32_t accessMask) {
    PrincipalId sid;
    const result_t found = GetWellKnownPrincipalSid(kind, sid);
    if (Failed(found)) throw ResultCodeException(found);
    AddAllowed(std::move(sid), accessMask);
}

void AclBuilder::AddAllowed(PrincipalId sid, std::uint32_t accessMask) {
    entries_.push_back({std::move(sid), accessMask});
}

namespace {

// Entries have a `sid` and an `accessMask`.
template <class Entries>
AclPtr MakeAcl(const Entries& entries, winapi::DWORD inheritance) {
    constexpr std::size_t kEntryHead = 8;
    const auto check = [](winapi::BOOL done, std::u16string_view message) {
        if (done) return;
        const winapi::DWORD error = winapi::GetLastError();
        throw ResultCodeException(windows::ResultCodeFromSystemError(error), string16_t(message)) << error;
    };
    std::size_t size = sizeof(winapi::ACL);
    for (const auto& entry : entries) size += kEntryHead + entry.sid.size();
    AclPtr acl(static_cast<winapi::ACL*>(winapi::LocalAlloc(winapi::LPTR, size)));
    Check(acl != nullptr);
    check(winapi::InitializeAcl(acl.get(), static_cast<winapi::DWORD>(size), winapi::ACL_REVISION),
          u"Last Error: ");
    for (const auto& entry : entries)
        check(winapi::AddAccessAllowedAceEx(acl.get(), winapi::ACL_REVISION, inheritance, entry.accessMask,
                                            entry.sid.data()),
              u", winErr = ");
    return acl;
}

}  // namespace

AclPtr AclBuilder::Build() const {
    return MakeAcl(entries_, winapi::OBJECT_INHERIT_ACE | winapi::CONTAINER_INHERIT_ACE);
}

SecurityAttributes::SecurityAttributes(AclPtr acl, bool inheritHandle)
    : acl_(std::move(acl)),
      attributes_{sizeof(attributes_), &descriptor_, inheritHandle},
      complete_(acl_ &&
                winapi::InitializeSecurityDescriptor(&descriptor_, winapi::SECURITY_DESCRIPTOR_REVISION) &&
                winapi::SetSecurityDescriptorDacl(&descriptor_, winapi::TRUE, acl_.get(), winapi::FALSE) &&
                winapi::SetSecurityDescriptorControl(&descriptor_, winapi::SE_DACL_PROTECTED,
                                                     winapi::SE_DACL_PROTECTED)) {}

void SecurityAttributes::AddLowIntegrityLabel() {
    const PrincipalId lowIntegrity = MakeSid(16, {4096});
    const auto size = static_cast<winapi::DWORD>(lowIntegrity.size() + 16);
    const auto addLabel =
        winapi::GetExport<decltype(winapi::AddMandatoryAce)>(u"advapi32.dll", "AddMandatoryAce");
    AclPtr label(static_cast<winapi::ACL*>(winapi::LocalAlloc(winapi::LPTR, size)));
    if (addLabel && label && winapi::InitializeAcl(label.get(), size, winapi::ACL_REVISION) &&
        addLabel(label.get(), winapi::ACL_REVISION, 0, 0, lowIntegrity.data()) &&
        winapi::SetSecurityDescriptorSacl(&descriptor_, winapi::TRUE, label.get(), winapi::FALSE))
        label_ = std::move(label);
}

SecurityAttributes SecurityAttributesForWellKnownSid(winapi::WELL_KNOWN_SID_TYPE account,
                                                     std::uint32_t accessMask, bool inheritHandle) {
    struct {
        PrincipalId sid{};
        std::uint32_t accessMask;
    } only[] = {{PrincipalId(winapi::SECURITY_MAX_SID_SIZE), accessMask}};
    auto size = static_cast<winapi::DWORD>(only->sid.size());
    AclPtr acl;
    if (winapi::CreateWellKnownSid(account, nullptr, only->sid.data(), &size)) {
        only->sid.resize(size);
        std::ignore = Guarded(nullptr, [&] { acl = MakeAcl(only, 0); });
    }
    return SecurityAttributes(std::move(acl), inheritHandle);
}

}  // namespace tuva::security
