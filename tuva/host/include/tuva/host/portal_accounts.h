// The portal's identity service, which exchanges a login and password for a registration token.
#pragma once

#include "tuva/host/portal_client.h"

namespace tolk {

inline constexpr tuva::result_t eCaptchaRequired = tuva::Result(0xA2CE0038);
inline constexpr tuva::result_t sSecretCodeRequired = tuva::Result(0x22CE0001);  // success, but no token yet

struct Credentials {
    tuva::string8_t login;
    tuva::sensitive_string8_t password;
};
struct AuthenticationToken {
    tuva::sensitive_string8_t text, details;
};
struct Captcha {
    tuva::vector_t<std::uint8_t> data;  // empty: no captcha required
};

// Each login calls one of these methods.
struct ILoginCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF5B2562E};
    virtual tuva::result_t OnLoginSucceeded(const AuthenticationToken& token) = 0;
    virtual tuva::result_t OnSessionError(tuva::result_t error) = 0;
    virtual tuva::result_t OnCaptchaError(tuva::result_t error) = 0;
    virtual tuva::result_t OnCredentialsError(tuva::result_t error) = 0;
    virtual tuva::result_t OnSecretCodeRequired() = 0;
};

struct ISignInSession : tuva::IObject {
    // Calls back before it returns.
    virtual tuva::result_t Login(const Credentials& credentials, std::string_view captchaAnswer,
                                 ILoginCallback* callback,
                                 tuva::InterfacePtr<IOperationController>& controller) = 0;
};

struct ISignInSessionCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBA745CA3};
    virtual tuva::result_t OnSessionCreated(tuva::result_t result, const Captcha& captcha,
                                            ISignInSession* session) = 0;
};

struct UisDiscoveryRequest {
    tuva::string8_t text1, text2;
};
// Another provider whose accounts can sign in.
struct ExternalIdentityProvider {
    tuva::string8_t id;
    bool isHidden = false;
    bool flag2 = false, flag3 = false;
    bool isAvailable = false;
    tuva::string8_t authorizeUrl, authUnavailableHelpUrl;
};
struct IUisDiscoveryCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8CB08213};
    virtual tuva::result_t OnResult(tuva::result_t result,
                                    const tuva::vector_t<ExternalIdentityProvider>& providers) = 0;
};

struct IAccountAccessor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x027212DB};
    // Calls back before it returns.
    virtual tuva::result_t CreateSignInSession(ISignInSessionCallback* callback,
                                               tuva::InterfacePtr<IOperationController>& controller) = 0;
    // Calls back once, later, unless canceled.
    virtual tuva::result_t GetUisDiscoveryExternalIdentityProvidersAsync2(
        const UisDiscoveryRequest& request, IUisDiscoveryCallback* callback,
        tuva::InterfacePtr<IOperationController>& controller) = 0;
};

}  // namespace tolk
