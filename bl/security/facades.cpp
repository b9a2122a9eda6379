#include "bl/security/facades.h"

#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "smart_card.h"
#include "tuva/windows/sessions.h"

namespace huxwend_common::tuva_facade {
namespace {

using tuva::result_t;
using tuva::string16_t;
using tuva::windows::AccessToken;
using tuva::windows::ResultCodeFromLastError;

constexpr char16_t kThisMachine[] = u".";

// `domain` is null if `user` includes the domain.
result_t LogonUserAndLoadProfile(const string16_t& user, const char16_t* domain,
                                 const tuva::sensitive_string16_t& password, bool loadProfile,
                                 AccessToken& token) {
    tuva::windows::Handle logon;
    if (!winapi::LogonUserW(user.c_str(), domain, password.c_str(), winapi::LOGON32_LOGON_INTERACTIVE,
                            winapi::LOGON32_PROVIDER_DEFAULT, logon.Put()))
        return ResultCodeFromLastError();
    winapi::PROFILEINFOW profile{.dwSize = sizeof(profile), .lpUserName = user.c_str()};
    if (loadProfile && !winapi::LoadUserProfileW(logon.get(), &profile)) return ResultCodeFromLastError();
    token = AccessToken(logon.Detach(), profile.hProfile);
    return tuva::sOk;
}

class UserSecurityContext final : public tuva::Implements<ISecurityContext> {
public:
    explicit UserSecurityContext(AccessToken token) : token_(std::move(token)) { tuva::Check(!!token_); }

    result_t GetPrincipal(PrincipalId& user) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] { return token_.GetUserSid(user); });
    }
    result_t IsMemberOf(const PrincipalId& principal) override { return IsTokenMemberOf(principal, token_); }
    result_t Impersonate() override {
        return winapi::ImpersonateLoggedOnUser(token_.get()) ? tuva::sOk : ResultCodeFromLastError();
    }
    result_t RevertImpersonation() override {
        return winapi::RevertToSelf() ? tuva::sOk : ResultCodeFromLastError();
    }

private:
    const AccessToken token_;
};

class Security final : public tuva::Implements<ISecurityFacade> {
public:
    static constexpr tuva::ClassId kClassId{0x61E1AFD0};

    explicit Security(tuva::IServiceLocator& locator) : tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    // Equal SIDs have equal bytes, and comparing bytes is safe even for invalid SIDs.
    result_t ComparePrincipals(const PrincipalId& a, const PrincipalId& b) override {
        if (a.empty() || b.empty()) return tuva::eInvalidArgument;
        return a == b ? tuva::sOk : tuva::sFalse;
    }

    result_t GetWellKnownPrincipal(tuva::security::WellKnownPrincipal kind, PrincipalId& principal) override {
        return tuva::Guarded(tracer_.get(), [&] { return GetWellKnownPrincipalSid(kind, principal); });
    }

    result_t GetCurrentThreadEffectiveSecurityContext(Context& context) override {
        return Open(__func__, context, tuva::windows::OpenEffectiveToken);
    }

    result_t GetSessionSecurityContext(std::uint32_t session, Context& context) override {
        return Open(__func__, context,
                    [&](AccessToken& token) { return GetSessionUserToken(session, token); });
    }

    result_t GetProcessSecurityContext(std::uint32_t processId, Context& context) override {
        return Open(__func__, context,
                    [&](AccessToken& token) { return OpenProcessTokenById(processId, token); });
    }

    result_t LogonDomainUser(std::u16string_view login, const Secret& password, bool loadProfile,
                             Context& context) override {
        return Open(__func__, context, [&](AccessToken& token) {
            if (const std::size_t border = login.find(u'\\'); border != login.npos)
                return LogonUserAndLoadProfile(string16_t(login.substr(border + 1)),
                                               string16_t(login.substr(0, border)).c_str(), password,
                                               loadProfile, token);
            const char16_t* const domain = login.find(u'@') == login.npos ? kThisMachine : nullptr;
            return LogonUserAndLoadProfile(string16_t(login), domain, password, loadProfile, token);
        });
    }

    result_t LogonDomainUser(const DomainPrincipal& principal, const Secret& password, bool loadProfile,
                             Context& context) override {
        return Open(__func__, context, [&](AccessToken& token) {
            if (principal.user.empty()) return tuva::eInvalidArgument;
            const char16_t* const domain = principal.domain.empty() ? kThisMachine : principal.domain.c_str();
            return LogonUserAndLoadProfile(principal.user, domain, password, loadProfile, token);
        });
    }

    result_t LogonDomainUser(const DomainPrincipal& principal, const Secret& password,
                             Context& context) override {
        return LogonDomainUser(principal, password, true, context);
    }

    result_t LogonSmartCard(std::u16string_view readerName, std::u16string_view containerName,
                            const Secret& pin, Context& context) override {
        return Open(__func__, context, [&](AccessToken& token) {
            token = LogonSmartCardUser(readerName, containerName, pin.view(), tracer_.get());
            return tuva::sOk;
        });
    }

private:
    template <class GetToken>
    result_t Open(const char* operation, Context& context, GetToken&& getToken) {
        return Operate(tracer_.get(), "tuva_facade::Security", operation, [&] {
            AccessToken token;
            tuva::Check(getToken(token));
            context = tuva::Make<UserSecurityContext>(std::move(token));
        });
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

class SysInfo final : public tuva::Implements<ISysInfoFacade> {
public:
    static constexpr tuva::ClassId kClassId{0x33F2EECD};

    explicit SysInfo(tuva::IServiceLocator&) {}

    result_t GetOsInfo(tuva::sys_info::OsInfo& info) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            const result_t result = TUVA_TRY(tuva::ModuleTracer(), tuva::sys_info::GetOsInfo(info));
            if (Failed(result)) return result;
            info.isServer = tuva::sys_info::IsServerSystem();
            return tuva::sOk;
        });
    }

    result_t IsMultiSessionClient(bool& isOne) override {
        return tuva::Guarded(tuva::ModuleTracer(),
                             [&] { isOne = tuva::sys_info::IsServerInstalledAsClient(); });
    }
};

}  // namespace
}  // namespace huxwend_common::tuva_facade

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kSecurityFacade = ServiceObject::Of<huxwend_common::tuva_facade::Security>();
extern const ServiceObject kSysInfoFacade = ServiceObject::Of<huxwend_common::tuva_facade::SysInfo>();
}  // namespace bl::security
