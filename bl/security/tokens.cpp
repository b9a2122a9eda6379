/*
 * Implements three kinds of authentication tokens, for a login with a password, for the current
 * user and for a smart card, together with the functions that create them. A shared base reports
 * the token's type, finds the checkers and runs the operations under the class's trace name.
 * Validity isn't decided here: IsValid finds a checker through the service locator and hands it
 * the token itself. The password and smart card tokens give out copies of the values they were
 * built with, while the current user token asks its security context for the login on each call.
 */
#include "tokens.h"

#include "bl/crypto/operation.h"
#include "bl/security/facades.h"

namespace huxwend_common::authentication {
namespace {

using tuva::result_t;
using tuva::SecureBytes;
using tuva::string16_t;

// The type is a template argument, so it is fixed for each class and needs no field. Own is the
// interface that the class serves, through which a checker receives `this`.
template <TokenType Type, class Own>
class Token : public tuva::Implements<IAuthenticationToken, Own> {
public:
    result_t GetTokenType(TokenType& type) override { return type = Type, tuva::sOk; }

protected:
    Token(tuva::IServiceLocator& locator, const char* name) : environment_(locator), name_(name) {}

    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    template <class Action>
    result_t Run(const char* operation, Action&& action) const {
        // name_ and the operation's name go along with the action, so each derived class must give
        // the constructor its own name.
        return Operate(tracer(), name_, operation, action);
    }

    template <class Field>
    result_t Copy(const char* operation, const Field& field, Field& out) const {
        // The assignment can throw when memory runs out, so it happens inside the action and not
        // before it.
        return Run(operation, [&] { out = field; });
    }

    // The object that serves IPermissionChecker also serves the checkers.
    template <class Checker>
    result_t FindChecker(tuva::InterfacePtr<Checker>& checker) const {
        // Returns the result instead of throwing, because the callers differ: Ask passes it to
        // Check, while the current user token traces and returns it.
        return tuva::Get<IPermissionChecker>(*environment_.locator)
            ->QueryInterface(Checker::kIid, checker.PutVoid());
    }

    template <class Checker>
    result_t Ask(Reason reason) {
        // The name is written out because __func__ would give "Ask" here.
        return Run("IsValid", [&] {
            tuva::InterfacePtr<Checker> checker;
            tuva::Check(FindChecker(checker));
            return checker->IsTokenValid(this, reason);
        });
    }

private:
    const tuva::ObjectEnvironment environment_;
    // Holds the pointer and not a copy, so the text must outlive the token. The classes below pass
    // string literals.
    const char* const name_;
};

class AuthenticationTokenImpl final : public Token<TokenType::Password, IPasswordAuthenticationToken> {
public:
    // Copies the login and the password, so the token doesn't depend on the caller's buffers after
    // construction.
    AuthenticationTokenImpl(tuva::IServiceLocator& locator, std::u16string_view login,
                            ProtectedBlock password)
        : Token(locator, "authentication::AuthenticationTokenImpl"),
          login_(login),
          password_(password.begin(), password.end()) {}

    result_t IsValid(Reason reason) override { return Ask<IAuthenticationChecker>(reason); }
    // __func__ is expanded in the getter itself, so the operation is named "GetLogin" and not
    // "Copy".
    result_t GetLogin(string16_t& login) override { return Copy(__func__, login_, login); }
    result_t GetPassword(SecureBytes& password) override { return Copy(__func__, password_, password); }

private:
    const string16_t login_;
    const SecureBytes password_;
};

class CurrentUserTokenImpl final : public Token<TokenType::CurrentUser, ICurrentUserAuthenticationToken> {
public:
    CurrentUserTokenImpl(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context)
        : Token(locator, "authentication::CurrentUserTokenImpl"), context_(&context) {}

    result_t IsValid(Reason reason) override {
        return Run(__func__, [&] {
            tuva::InterfacePtr<IAuthenticationChecker> checker;
            const result_t found = TraceFailure(
                tracer(), FindChecker(checker),
                "tuva::query_interface_cast(tuva::GetInterface<IAuthenticationChecker>(GetServiceLocator()), "
                "validator)");
            // Just a failure stops here. Otherwise the checker's own result is returned unchanged.
            return Failed(found) ? found : checker->IsTokenValid(this, reason);
        });
    }

    result_t GetLogin(string16_t& login) override {
        tuva_facade::PrincipalId user;
        const result_t known = TraceUnlessOk(tracer(), context_->GetPrincipal(user),
                                             "m_securityContext->GetPrincipal(principalId)");
        // Also stops at success codes other than sOk, so a name is looked up only after
        // GetPrincipal has fully succeeded.
        if (known != tuva::sOk) return known;
        // The name lookup has to be given this variable, but the account's kind isn't used.
        winapi::SID_NAME_USE use;
        return TraceUnlessOk(tracer(), tuva::security::GetPrincipalName(user, login, use),
                             "tuva::security::GetPrincipalName(principalId, login)");
    }

    // The caller gets a plain reference and no ownership, so it must hold the token, or its own
    // pointer, while it uses the context.
    tuva_facade::ISecurityContext& GetSecurityContext() override { return *context_; }

private:
    const tuva::InterfacePtr<tuva_facade::ISecurityContext> context_;
};

class SmartCardTokenImpl final : public Token<TokenType::SmartCard, ISmartCardAuthenticationToken> {
public:
    SmartCardTokenImpl(tuva::IServiceLocator& locator, std::u16string_view readerName,
                       std::u16string_view containerName, ProtectedBlock pin, std::u16string_view login)
        : Token(locator, "authentication::SmartCardTokenImpl"),
          readerName_(readerName),
          containerName_(containerName),
          pin_(pin.begin(), pin.end()),
          login_(login) {}

    // Asks for a different checker than the other two tokens do, so the object behind
    // IPermissionChecker must serve both interfaces.
    result_t IsValid(Reason reason) override { return Ask<ISmartCardTokenChecker>(reason); }
    result_t GetReaderName(string16_t& name) override { return Copy(__func__, readerName_, name); }
    result_t GetContainerName(string16_t& name) override { return Copy(__func__, containerName_, name); }
    result_t GetPin(SecureBytes& pin) override { return Copy(__func__, pin_, pin); }
    result_t GetLogin(string16_t& login) override { return Copy(__func__, login_, login); }

private:
    const string16_t readerName_, containerName_;
    const SecureBytes pin_;
    const string16_t login_;
};

}  // namespace

TokenPtr MakePasswordToken(tuva::IServiceLocator& locator, std::u16string_view login,
                           ProtectedBlock password) {
    return tuva::Make<AuthenticationTokenImpl>(locator, login, password);
}

TokenPtr MakeCurrentUserToken(tuva::IServiceLocator& locator, tuva_facade::ISecurityContext& context) {
    return tuva::Make<CurrentUserTokenImpl>(locator, context);
}

TokenPtr MakeSmartCardToken(tuva::IServiceLocator& locator, std::u16string_view readerName,
                            std::u16string_view containerName, ProtectedBlock pin,
                            std::u16string_view login) {
    return tuva::Make<SmartCardTokenImpl>(locator, readerName, containerName, pin, login);
}

}  // namespace huxwend_common::authentication
