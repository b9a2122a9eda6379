// Exports, imports, and resets the settings, with the checks that each caller needs.
#pragma once

#include "bl/migration/product_settings_upgrader.h"
#include "bl/security/authentication.h"

namespace product_platform {

// Not a failure, but nothing was done or checked.
inline constexpr tuva::result_t PasswordProtectionDisabled = tuva::Result(0x21A10001);

// For callers inside the product. Returns 0x80000051 if the user doesn't confirm.
struct ISettingsControlFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x50DFFDF3};
    virtual tuva::result_t ExportSettings(std::u16string_view path) = 0;  // doesn't ask the user
    virtual tuva::result_t ExportSettingsTo(std::u16string_view path, std::uint32_t importFlags) = 0;
    virtual tuva::result_t ImportSettingsFrom(std::u16string_view path, std::uint32_t importFlags) = 0;
    virtual tuva::result_t UpgradeSettings(std::u16string_view path, bl::upgrade::ImportMode mode) = 0;
};

// For callers outside the product. The calling thread must impersonate them. Returns 0x80000051 if the user
// doesn't confirm, and 0x80000045 after a delay if the token is wrong.
struct ISecuredSettingsControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF6C00038};
    using Token = huxwend_common::authentication::IAuthenticationToken;

    // The system and the user interface need no token. Returns 0x80000040 for existing files that
    // self-defense protects.
    virtual tuva::result_t ExportSettings(const char16_t* path, Token* token) = 0;
    virtual tuva::result_t ImportSettings(const char16_t* path) = 0;
    virtual tuva::result_t ImportSettingsAuthenticated(const char16_t* path, Token* token) = 0;
    virtual tuva::result_t CanImport(const char16_t* path, Token* token) = 0;  // 0: yes, 1: wrong token
    virtual tuva::result_t ResetToDefault() = 0;                               // keeps the password
};

struct IPHandler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD566B123};
    // Returns 0 if accepted, 1 after a delay if refused, or PasswordProtectionDisabled.
    virtual tuva::result_t CheckPassword(huxwend_common::authentication::IAuthenticationToken* token,
                                         huxwend_common::authentication::Reason reason) = 0;
};

}  // namespace product_platform
