// Host services for logging in to the product.
#pragma once

#include "tuva/sensitive.h"

namespace huxwend_common {
enum class secure_desktop_request_reason : std::int32_t;
enum class secure_desktop_request_mode : std::int32_t;
namespace authentication {
struct IAuthenticationToken;
}
}  // namespace huxwend_common

namespace tuva {

// Optional service.
struct IPasswordHashFormatProvider : IObject {
    static constexpr InterfaceId kIid{0x3233C38F};
    virtual result_t GetHashFormat(std::uint32_t& format) = 0;
};

// The product's policy: what is protected, and when the user is asked. Look up the service for each use.
struct IProductExtensions : IObject {
    static constexpr InterfaceId kIid{0xA52CC227};
    using Reason = huxwend_common::secure_desktop_request_reason;
    using Mode = huxwend_common::secure_desktop_request_mode;

    virtual result_t GetRequestOptions(Reason reason, Mode mode, bool& passwordRequired,
                                       bool& promptOption) = 0;
    virtual result_t IsApprovedWithoutPrompt(Reason reason, Mode mode, bool passwordRequired,
                                             bool& approved) = 0;
    virtual result_t IsPromptDenied(bool& denied) = 0;
    virtual result_t OnPromptHostStarted(std::uint32_t processId) = 0;  // before the process runs
    virtual result_t GetPromptOverride(InterfacePtr<IObject>& object) = 0;
    virtual result_t GetPromptDisplayOption(bool& option) = 0;
    virtual result_t OnPromptHostTimeout() = 0;
    // Returns the protected areas that the reason affects. Without any, everyone gets access.
    virtual result_t GetAskPasswordMode(Reason reason, std::uint32_t& askedArea) = 0;
    virtual result_t UseCallContextSessionId(bool& use) = 0;
};

// Credentials that a user entered in a prompt.
struct PasswordAnswer {
    string16_t login;
    SecureBytes password;  // encrypted by IDataProtector
    TUVA_RECORD(PasswordAnswer, 0x7600440B, login, password)
};
struct SmartCardAnswer {
    string16_t readerName, containerName;
    SecureBytes pin;  // encrypted by IDataProtector
    string16_t login;
    TUVA_RECORD(SmartCardAnswer, 0x93F6B147, readerName, containerName, pin, login)
};

// Provided only by hosts that have a secure desktop.
struct ISecureDesktopSupport : IObject {
    static constexpr InterfaceId kIid{0xCDDAF245};
};

struct IPasswordTokenFactory : IObject {
    static constexpr InterfaceId kIid{0xDD9825E3};
    // Returns 0x80000046 if the answer's type is unknown.
    virtual result_t CreatePasswordToken(
        const any_struct_t& answer,
        InterfacePtr<huxwend_common::authentication::IAuthenticationToken>& token) = 0;
};

// Validates tokens that the module didn't create.
struct IExternalTokenValidator : IObject {
    static constexpr InterfaceId kIid{0xFB84A599};
    using Token = huxwend_common::authentication::IAuthenticationToken;

    virtual result_t IsTokenSupported(Token* token, bool& supported) = 0;
    virtual result_t IsTokenValid(Token* token, huxwend_common::secure_desktop_request_reason reason) = 0;
};

struct IAuthenticationEventSink : IObject {
    static constexpr InterfaceId kIid{0x4BAB193A};
    using Reason = huxwend_common::secure_desktop_request_reason;

    virtual result_t OnAuthorization(Reason reason, bool succeeded, std::u16string_view login) = 0;
    // A token was accepted instead of a password.
    virtual result_t OnTokenAccess(Reason reason, std::u16string_view login) = 0;
};

}  // namespace tuva
