// Creates tokens, checks them against the access rules, and reports the results. Keeps nothing between calls,
// so password changes apply immediately.
#include "access_rules.h"
#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "bl/security/authorization_events.h"
#include "bl/security/guess_brake.h"
#include "bl/security/product_settings.h"
#include "tokens.h"
#include "tuva/host/authentication_services.h"

namespace huxwend_common::authentication {
namespace {

using namespace bl::security;
using tuva::result_t;
using tuva::string16_t;
using tuva_facade::ISecurityContext;
using tuva_facade::ISecurityFacade;

template <class Kind, class Value>
Value Read(Kind& token, result_t (Kind::*get)(Value&)) {
    Value value{};
    tuva::Check((token.*get)(value));
    return value;
}

// A smart card's login is unverified, and returned only on request.
string16_t LoginOf(const TokenPtr& token, bool ofSmartCardToo) {
    if (const auto password = token.As<IPasswordAuthenticationToken>())
        return Read(*password, &IPasswordAuthenticationToken::GetLogin);
    if (const auto user = token.As<ICurrentUserAuthenticationToken>()) {
        string16_t name;
        winapi::SID_NAME_USE use;
        tuva::Check(tuva::security::GetPrincipalName(
            Read(user->GetSecurityContext(), &ISecurityContext::GetPrincipal), name, use));
        return name;
    }
    const auto card = token.As<ISmartCardAuthenticationToken>();
    return card && ofSmartCardToo ? Read(*card, &ISmartCardAuthenticationToken::GetLogin) : string16_t();
}

class AuthenticationManagerImpl final
    : public tuva::Implements<IAuthenticationManager, IPermissionChecker, IAuthenticationEventReporter,
                              IAuthenticationChecker, ISmartCardTokenChecker> {
public:
    static constexpr tuva::ClassId kClassId{0x3B557A59};

    explicit AuthenticationManagerImpl(tuva::IServiceLocator& locator)
        : tracer_(tuva::Get<tuva::ITracer>(locator)), locator_(&locator) {}

    // --- Tokens

    result_t CreateToken(std::u16string_view login, ProtectedBlock password, Token& token) override {
        return Run(__func__, [&] {
            tuva::Check(!token);
            token = MakePasswordToken(*locator_, login, password);
        });
    }

    result_t CreatePasswordToken(const tuva::any_struct_t& answer, Token& token) override {
        return Run(__func__, [&] {
            tuva::Check(!token);
            return Get<tuva::IPasswordTokenFactory>()->CreatePasswordToken(answer, token);
        });
    }

    result_t CreateCurrentUserToken(Token& token) override {
        return Run(__func__, [&] {
            tuva::InterfacePtr<ISecurityContext> context;
            tuva::Check(Get<ISecurityFacade>()->GetCurrentThreadEffectiveSecurityContext(context));
            token = MakeCurrentUserToken(*locator_, *context);
        });
    }

    result_t CreateSmartCardToken(std::u16string_view readerName, std::u16string_view containerName,
                                  ProtectedBlock pin, std::u16string_view login, Token& token) override {
        return Run(__func__, [&] {
            tuva::Check(!token);
            token = MakeSmartCardToken(*locator_, readerName, containerName, pin, login);
        });
    }

    // --- Checks

    result_t CheckPermission(IAuthenticationToken* token, Reason reason) override {
        return Run(__func__, [&] {
            const result_t enabled = Get<IPasswordProtectionManager>()->IsPasswordProtectionEnabled();
            tuva::Check(enabled);
            if (enabled != tuva::sOk) return enabled;
            tuva::Check(IsTokenValid(token, reason));
            return tuva::sOk;
        });
    }

    result_t CheckPermissionAndReport(IAuthenticationToken* token, Reason reason) override {
        const auto check = [&] { return CheckPermission(token, reason); };
        const result_t result =
            IsTyped(token) ? CheckSlowly(*locator_, Guess::AtPrompt, check, tuva::eAccessDenied) : check();
        std::ignore = ReportAuthorizationEvent(token, reason, result);
        return result;
    }

    result_t IsTokenValid(IAuthenticationToken* token, Reason reason) override {
        return Run(__func__, [&] {
            tuva::Check(token != nullptr);
            std::uint32_t askedArea = 0;
            if (const result_t found = GetAskedArea(reason, askedArea); Failed(found)) return found;
            const result_t result = Validate(TokenPtr(token), reason, askedArea);
            TUVA_TRACE(tracer(), 800)
                << "huxwend_common::authentication::AuthenticationManagerImpl::IsTokenValid result = "
                << tuva::trace::hex << Code(result);
            return result;
        });
    }

    // --- Reports

    result_t ReportAuthorizationEvent(IAuthenticationToken* token, Reason reason, result_t result) override {
        return Run(__func__, [&] {
            const string16_t login = LoginOf(TokenPtr(token), true);
            std::ignore = Get<IAuthorizationEventSink>()->OnAuthorizationEvent({login, result});
            tuva::Check(
                Get<tuva::IAuthenticationEventSink>()->OnAuthorization(reason, Succeeded(result), login));
        });
    }

    result_t ReportTokenAccessEvent(IAuthenticationToken* token, Reason reason) override {
        return Run(__func__, [&] {
            const string16_t login = LoginOf(TokenPtr(token), false);
            tuva::Check(Get<tuva::IAuthenticationEventSink>()->OnTokenAccess(reason, login));
        });
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    template <class Service>
    tuva::InterfacePtr<Service> Get() const {
        return tuva::Get<Service>(*locator_);
    }

    template <class Action>
    result_t Run(const char* operation, Action&& action) const {
        return Operate(tracer(), "authentication::AuthenticationManagerImpl", operation, action);
    }

    template <class Decision>
    result_t Decide(const char* operation, Decision&& isGranted) const {
        return Operate(tracer(), "authentication::`anonymous-namespace'", operation,
                       [&] { return isGranted() ? tuva::sOk : tuva::eAccessDenied; });
    }

    result_t GetAskedArea(Reason reason, std::uint32_t& askPasswordMode) const {
        tuva::InterfacePtr<tuva::IProductExtensions> extensions;
        const result_t found = TraceFailure(tracer(), tuva::GetInterfaceNoThrow(*locator_, extensions),
                                            "tuva::GetInterface(GetServiceLocator(), extensions.Ref())");
        if (Failed(found)) return found;
        return TUVA_TRY(tracer(), extensions->GetAskPasswordMode(reason, askPasswordMode));
    }

    result_t Validate(const TokenPtr& token, Reason reason, std::uint32_t askedArea) const {
        using Password = IPasswordAuthenticationToken;
        using Card = ISmartCardAuthenticationToken;
        if (const auto user = token.As<ICurrentUserAuthenticationToken>())
            return ValidateCurrentUserToken(askedArea, *user);
        if (const auto password = token.As<Password>())
            return ValidateAuthenticationToken(askedArea, Read(*password, &Password::GetLogin),
                                               Read(*password, &Password::GetPassword));
        if (const auto card = token.As<Card>())
            return ValidateSmartCardToken(askedArea, Read(*card, &Card::GetReaderName),
                                          Read(*card, &Card::GetContainerName), Read(*card, &Card::GetPin));

        const auto validator = Get<tuva::IExternalTokenValidator>();
        bool supported = false;
        tuva::Check(validator->IsTokenSupported(token.get(), supported));
        return supported ? validator->IsTokenValid(token.get(), reason) : tuva::eInvalidArgument;
    }

    result_t ValidateCurrentUserToken(std::uint32_t askedArea, ICurrentUserAuthenticationToken& token) const {
        return Decide(__func__, [&] {
            GetPasswordProtectionMode(askedArea);
            return IsAllowedByRules(token.GetSecurityContext(), askedArea);
        });
    }

    result_t ValidateAuthenticationToken(std::uint32_t askedArea, std::u16string_view login,
                                         ProtectedBlock protectedPassword) const {
        return Decide(__func__, [&] {
            const auto password = tuva::Unprotect(*Get<tuva::IDataProtector>(), protectedPassword);
            const ost::cBLSettings settings = LoadProductProfileSettings(*locator_);
            const PasswordHashFormat format = GetPasswordHashFormat(*locator_);
            const PasswordProtectionMode mode = GetPasswordProtectionMode(askedArea);
            return HasPermission(*locator_, login, password, askedArea, settings.passwordProtection, format,
                                 mode);
        });
    }

    result_t ValidateSmartCardToken(std::uint32_t askedArea, std::u16string_view readerName,
                                    std::u16string_view containerName, ProtectedBlock protectedPin) const {
        return Decide(__func__, [&] {
            const auto pin = tuva::Unprotect(*Get<tuva::IDataProtector>(), protectedPin);
            tuva::InterfacePtr<ISecurityContext> context;
            return Succeeded(
                       Get<ISecurityFacade>()->LogonSmartCard(readerName, containerName, pin, context)) &&
                   IsAllowedByRules(*context, askedArea);
        });
    }

    bool IsAllowedByRules(ISecurityContext& context, std::uint32_t askedArea) const {
        const AclRules rules = BuildAclRules(LoadProductProfileSettings(*locator_).passwordProtection);
        return HasPermission(*locator_, context, rules, askedArea);
    }

    // Removes the highest area from `askedArea` if only Windows accounts are accepted.
    PasswordProtectionMode GetPasswordProtectionMode(std::uint32_t& askedArea) const {
        const auto mode =
            Read(*Get<IPasswordProtectionManager>(), &IPasswordProtectionManager::GetPasswordProtectionMode);
        if (mode == PasswordProtectionMode::SystemAccountsOnly) askedArea &= 0x7FFFFFFF;
        return mode;
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
};

}  // namespace
}  // namespace huxwend_common::authentication

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kAuthenticationManager =
    ServiceObject::Of<huxwend_common::authentication::AuthenticationManagerImpl>();
}  // namespace bl::security
