// Export, import and reset of the settings, each after the check that its caller needs.
#pragma once

#include "bl/migration/product_settings_upgrader.h"
#include "bl/security/authentication.h"

namespace product_platform {

// No failure, but nothing was done or checked.
inline constexpr tuva::result_t PasswordProtectionDisabled = tuva::Result(0x21A10001);

// For callers inside the product. What the user doesn't confirm gives 0x80000051.
struct ISettingsControlFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x50DFFDF3};
    virtual tuva::result_t ExportSettings(std::u16string_view path) = 0;  // asks nobody
    virtual tuva::result_t ExportSettingsTo(std::u16string_view path, std::uint32_t importFlags) = 0;
    virtual tuva::result_t ImportSettingsFrom(std::u16string_view path, std::uint32_t importFlags) = 0;
    virtual tuva::result_t UpgradeSettings(std::u16string_view path, bl::upgrade::ImportMode mode) = 0;
};

// For callers from outside, on the thread that acts for them. What the user doesn't confirm gives 0x80000051,
// a wrong token 0x80000045 after five seconds.
struct ISecuredSettingsControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF6C00038};
    using Token = huxwend_common::authentication::IAuthenticationToken;

    // The system and the user interface need no token. 0x80000040 for a file that self-defence protects.
    virtual tuva::result_t ExportSettings(const char16_t* path, Token* token) = 0;
    virtual tuva::result_t ImportSettings(const char16_t* path) = 0;
    virtual tuva::result_t ImportSettingsAuthenticated(const char16_t* path, Token* token) = 0;
    virtual tuva::result_t CanImport(const char16_t* path, Token* token) = 0;  // 0 yes, 1 a wrong token
    virtual tuva::result_t ResetToDefault() = 0;                               // the password stays
};

struct IPHandler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD566B123};
    // 0 accepted, 1 refused after five seconds, or PasswordProtectionDisabled.
    virtual tuva::result_t CheckPassword(huxwend_common::authentication::IAuthenticationToken* token,
                                         huxwend_common::authentication::Reason reason) = 0;
};

}  // namespace product_platform
