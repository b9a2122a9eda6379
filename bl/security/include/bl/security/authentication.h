// Checks whether a user may do what the product's password protects.
//
//   tuva::InterfacePtr<IAuthenticationToken> token;
//   tuva::Check(manager->CreateToken(login, tuva::Protect(protector, password), token));
//   tuva::Check(checker->CheckPermissionAndReport(token.get(), Reason::Exit));
//
// Passwords and PINs are blocks of tuva::IDataProtector. Every check reads the current settings.
#pragma once

#include "bl/security/secure_desktop.h"
#include "tuva/host/data_protector.h"

namespace huxwend_common::tuva_facade {
struct ISecurityContext;
}

namespace huxwend_common::authentication {

using Reason = secure_desktop_request_reason;
using ProtectedBlock = tuva::IDataProtector::Block;

// --- Tokens identify the requester. The module's own tokens serve IAuthenticationToken and one of the other
// interfaces. The host's tokens may serve only the first.

enum class TokenType : std::uint32_t { Password = 0, CurrentUser = 1, SmartCard = 3 };

struct IAuthenticationToken : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x96849CBE};
    virtual tuva::result_t IsValid(Reason reason) = 0;  // 0: granted
    virtual tuva::result_t GetLogin(tuva::string16_t& login) = 0;
    virtual tuva::result_t GetTokenType(TokenType& type) = 0;
};

// Returns false for null, and for the current Windows user, whose token contains no password or PIN.
inline bool IsTyped(IAuthenticationToken* token) {
    TokenType type{};
    return token && (Failed(token->GetTokenType(type)) || type != TokenType::CurrentUser);
}

struct IPasswordAuthenticationToken : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4D6C0425};
    virtual tuva::result_t GetLogin(tuva::string16_t& login) = 0;
    virtual tuva::result_t GetPassword(tuva::SecureBytes& protectedPassword) = 0;
};

struct ICurrentUserAuthenticationToken : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFCDDBEB0};
    virtual tuva_facade::ISecurityContext& GetSecurityContext() = 0;  // valid as long as the token
};

struct ISmartCardAuthenticationToken : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x21650F72};
    virtual tuva::result_t GetReaderName(tuva::string16_t& name) = 0;
    virtual tuva::result_t GetContainerName(tuva::string16_t& name) = 0;
    virtual tuva::result_t GetPin(tuva::SecureBytes& protectedPin) = 0;
    virtual tuva::result_t GetLogin(tuva::string16_t& login) = 0;
};

// --- The authentication manager serves these five interfaces.

// Creating a token doesn't check it. `token` must be empty, except for the current user's.
struct IAuthenticationManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF2286D8A};
    using Token = tuva::InterfacePtr<IAuthenticationToken>;

    virtual tuva::result_t CreateToken(std::u16string_view login, ProtectedBlock password, Token& token) = 0;
    virtual tuva::result_t CreatePasswordToken(const tuva::any_struct_t& answer, Token& token) = 0;
    virtual tuva::result_t CreateCurrentUserToken(Token& token) = 0;  // the thread's effective user
    virtual tuva::result_t CreateSmartCardToken(std::u16string_view readerName,
                                                std::u16string_view containerName, ProtectedBlock pin,
                                                std::u16string_view login, Token& token) = 0;
};

// Returns 0 if granted, 1 if protection is off, and 0x80000045 if denied. Other failures don't grant access.
struct IPermissionChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x474BE67E};
    // Doesn't delay wrong passwords, so callers must slow down guesses (bl/security/guess_brake.h).
    virtual tuva::result_t CheckPermission(IAuthenticationToken* token, Reason reason) = 0;
    // Only for input at a prompt. Takes five seconds if the password is wrong.
    virtual tuva::result_t CheckPermissionAndReport(IAuthenticationToken* token, Reason reason) = 0;
};

// The login of a null token is empty.
struct IAuthenticationEventReporter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEA2D7AAA};
    virtual tuva::result_t ReportAuthorizationEvent(IAuthenticationToken* token, Reason reason,
                                                    tuva::result_t result) = 0;
    virtual tuva::result_t ReportTokenAccessEvent(IAuthenticationToken* token, Reason reason) = 0;
};

// Both checkers use the stored settings, even if protection is off. They return 0 if granted, 0x80000045 if
// denied.
struct IAuthenticationChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x947A5CC0};
    virtual tuva::result_t IsTokenValid(IAuthenticationToken* token, Reason reason) = 0;
};
struct ISmartCardTokenChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1CD41992};
    virtual tuva::result_t IsTokenValid(IAuthenticationToken* token, Reason reason) = 0;
};

// --- Related services

enum class PasswordProtectionMode : std::uint32_t {
    Off = 0,
    ProductPassword = 1,
    SystemAccountsOnly = 2,  // the product's password and the extra accounts don't count
};

struct IPasswordProtectionManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBC343113};
    virtual tuva::result_t IsPasswordProtectionEnabled() = 0;  // 0: on, 1: off; a failure means neither
    virtual tuva::result_t GetPasswordProtectionMode(PasswordProtectionMode& mode) = 0;
    virtual tuva::result_t GetLogin(tuva::string16_t& login) = 0;
};

struct IAdminCredentialsChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3563FC3B};
    // Logs on to Windows. Returns 0 for an administrator or the system, and 1 for others or a failed logon.
    // Only for input at a prompt.
    virtual tuva::result_t CheckAdminCredentials(std::u16string_view login, ProtectedBlock password) = 0;
};

}  // namespace huxwend_common::authentication
