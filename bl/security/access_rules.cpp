#include "access_rules.h"

#include "tuva/bool_text.h"
#include "winapi/logon.h"

namespace huxwend_common {
namespace {

using tuva::trace::hex;
using tuva_facade::ISecurityContext;
using tuva_facade::PrincipalId;

constexpr char kHasPermission[] = "huxwend_common::HasPermission";

class TraceScope {
public:
    TraceScope(tuva::ITracer* tracer, const char* kind, std::optional<std::uint32_t> number = {})
        : tracer_(tracer), kind_(kind), number_(number) {
        Write(" begin");
    }
    ~TraceScope() { Write(" end"); }

private:
    void Write(const char* edge) const {
        if (number_) {
            TUVA_TRACE(tracer_, 800) << kHasPermission << kind_ << *number_ << edge;
        } else {
            TUVA_TRACE(tracer_, 800) << kHasPermission << kind_ << edge;
        }
    }

    tuva::ITracer* const tracer_;
    const char* const kind_;
    const std::optional<std::uint32_t> number_;
};

bool Overlaps(std::uint32_t areas, std::uint32_t askedArea) {
    return (areas & askedArea) != 0;
}

bool Covers(std::uint32_t areas, std::uint32_t askedArea) {
    return (areas & askedArea) == askedArea;
}

PrincipalId ParsePrincipal(const ost::String& text) {
    // Windows would stop at a zero character, and accept the beginning as a complete SID.
    tuva::Check(text.find(u'\0') == text.npos);
    winapi::PSID sid = nullptr;
    if (!winapi::ConvertStringSidToSidW(text.c_str(), &sid))
        tuva::Check(tuva::windows::ResultCodeFromLastError());
    const tuva::windows::LocalPtr<std::uint8_t> bytes(static_cast<std::uint8_t*>(sid));
    return PrincipalId(bytes.get(), bytes.get() + winapi::GetLengthSid(sid));
}

// Throws on failure: "not a member" could skip a rule that asks for the password.
bool IsMember(ISecurityContext& context, const PrincipalId& principal) {
    const tuva::result_t member = context.IsMemberOf(principal);
    tuva::Check(member);
    return member == tuva::sOk;
}

bool CheckAclRules(tuva::ITracer* tracer, const PrincipalId& user, ISecurityContext& context,
                   const AclRules& rules, std::uint32_t askedArea, std::uint32_t ost::AclRule::* areas,
                   bool (*test)(std::uint32_t areas, std::uint32_t askedArea)) {
    for (const ost::AclRule& rule : rules) {
        const PrincipalId principal = ParsePrincipal(rule.principal);
        const bool isPrincipalChecked = principal == user || IsMember(context, principal);
        if (isPrincipalChecked && test(rule.*areas, askedArea)) return true;
        TUVA_TRACE(tracer, 800) << "huxwend_common::CheckAclRules check failed. checkedPrincipal = "
                                << std::u16string_view(rule.principal)
                                << ", isPrincipalChecked = " << tuva::TrueOrFalse(isPrincipalChecked)
                                << ", with area = " << hex << rule.*areas;
    }
    return false;
}

}  // namespace

AclRules BuildAclRules(const ost::PasswordProtectionSettings& settings) {
    AclRules rules(settings.aclRules.begin(), settings.aclRules.end());
    ost::AclRule& everyone = rules.emplace_back();
    everyone.principal = u"S-1-1-0";
    everyone.allowedAreas = ~settings.protectedAreas;
    return rules;
}

tuva_facade::DomainPrincipal ConvertLoginToDomainPrincipal(std::u16string_view login) {
    const std::size_t border = login.find(u'\\');
    if (border == login.npos) return {tuva::string16_t(login), {}};
    return {tuva::string16_t(login.substr(border + 1)), tuva::string16_t(login.substr(0, border))};
}

PermissionMode GetPermissionMode(tuva::IServiceLocator& locator, ISecurityContext& context,
                                 const AclRules& rules, std::uint32_t askedArea) {
    const auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    PrincipalId user;
    tuva::Check(context.GetPrincipal(user));
    tuva::string16_t userText;
    if (!user.empty()) std::ignore = tuva::security::ConvertPrincipalIdToString(user, userText);
    TUVA_TRACE(tracer.get(), 700)
        << "huxwend_common::GetPermissionMode checking permissions with askedArea = " << hex << askedArea
        << " for '" << userText << "'";

    if (askedArea != 0 && CheckAclRules(tracer.get(), user, context, rules, askedArea,
                                        &ost::AclRule::askPasswordAreas, Overlaps))
        return PermissionMode::AskPassword;
    if (CheckAclRules(tracer.get(), user, context, rules, askedArea, &ost::AclRule::allowedAreas, Covers))
        return PermissionMode::Allowed;
    TUVA_TRACE(tracer.get(), 700)
        << "huxwend_common::GetPermissionMode incorrect login/password/askPasswordMode in ACL";
    return PermissionMode::NoPermission;
}

bool HasPermission(tuva::IServiceLocator& locator, ISecurityContext& context, const AclRules& rules,
                   std::uint32_t askedArea) {
    const auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    const TraceScope scope(tracer.get(), " acl");
    return GetPermissionMode(locator, context, rules, askedArea) == PermissionMode::Allowed;
}

bool HasPermission(tuva::IServiceLocator& locator, std::u16string_view login,
                   const tuva::sensitive_string16_t& password, std::uint32_t askedArea,
                   const ost::PasswordProtectionSettings& settings, PasswordHashFormat format,
                   authentication::PasswordProtectionMode mode) noexcept try {
    const auto tracer = tuva::TryGet<tuva::ITracer>(locator);
    const TraceScope scope(tracer.get(),
                           " acl and password with protection mode: ", static_cast<std::uint32_t>(mode));
    const bool systemAccountsOnly = mode == authentication::PasswordProtectionMode::SystemAccountsOnly;
    // Hash first, so that the response time doesn't reveal whether the login is correct.
    const auto matches = [&](const auto& stored) {
        const tuva::string16_t hash = CalculatePasswordHash(password.view(), stored.passwordSalt, format);
        return tuva::EqualSecrets(hash, stored.passwordHash) && stored.login.Equals(login);
    };

    if (matches(settings) && !systemAccountsOnly) return true;

    const auto security = tuva::Get<tuva_facade::ISecurityFacade>(locator);
    tuva::InterfacePtr<ISecurityContext> logon;
    if (Succeeded(security->LogonDomainUser(ConvertLoginToDomainPrincipal(login), password, false, logon))) {
        const PermissionMode permission =
            GetPermissionMode(locator, *logon, BuildAclRules(settings), askedArea);
        if (permission != PermissionMode::NoPermission) return permission == PermissionMode::Allowed;
    }
    if (systemAccountsOnly) return false;

    for (const ost::PasswordAccount& account : settings.accounts) {
        const bool isLoginAndPwCorrect = matches(account);
        if (isLoginAndPwCorrect && Covers(account.allowedAreas, askedArea)) return true;
        TUVA_TRACE(tracer.get(), 800)
            << kHasPermission
            << " have no permision or incorrect credentials for user = " << std::u16string_view(account.login)
            << ", isLoginAndPwCorrect = " << tuva::TrueOrFalse(isLoginAndPwCorrect)
            << ", allowed areas = " << hex << account.allowedAreas << ", asked area = " << askedArea;
    }
    return false;
} catch (...) {
    std::ignore = tuva::handle_current_exception(&locator, kHasPermission);
    return false;
}

}  // namespace huxwend_common
