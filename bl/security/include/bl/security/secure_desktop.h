// Asks the user to confirm protected operations, on a desktop where no other program can answer.
#pragma once

#include "tuva/service_locator.h"

namespace huxwend_common {

enum class secure_desktop_request_reason : std::int32_t {
    ChangeSettings = 3,
    ChangePasswordProtection = 4,
    DisableProtectionProfile = 8,
    DisableControlProfile = 9,
    DisableProtectionAndControls = 10,
    Exit = 27,
    Uninstall = 28,
    UnsafeAction = 32,
    ResetSettings = 37,
    ImportSettings = 38,
    ExportSettings = 39,
    SendItemPairRequest = 43,
    StopProfile = 45,
    CleanReports = 53,
    ChangeProfileState = 55,
    ReadProfile = 59,
    CloneTask = 60,
    SendErrorReport = 64,
    DeleteTask = 65,
};

enum class secure_desktop_request_mode : std::int32_t {
    Default = 0,
    CallerIsAdministrator = 1,
    TokenOnly = 2,  // the caller's token decides, unless the policy demands a prompt
    AdminPassword = 3,
};

namespace secure_desktop {

struct ISecureDesktopController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x232E0F9C};
    // If this returns 0, `verdict` is 1 if approved, and 0 if denied.
    virtual tuva::result_t RequestSecureDesktop(secure_desktop_request_reason reason,
                                                secure_desktop_request_mode mode,
                                                const char16_t* additionalInfo, std::int32_t& verdict) = 0;
};

}  // namespace secure_desktop

// Returns true if approved, or if the host protects no operations.
bool ConfirmSettingsOperation(tuva::IServiceLocator& locator, secure_desktop_request_reason reason,
                              secure_desktop_request_mode mode);

}  // namespace huxwend_common
