// Operations for the command line and other programs.
#pragma once

#include "bl/security/authentication.h"

namespace product_platform {

// Operations that the product's password protects need a token. Without password protection, they return
// PasswordProtectionDisabled and do nothing; callers then use IShellServiceFacadeExt. A wrong token returns
// 0x80000045 after five seconds.
struct IShellServiceFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x067D55AC};
    using Token = huxwend_common::authentication::IAuthenticationToken;
    using Reason = huxwend_common::authentication::Reason;

    virtual tuva::result_t IsPasswordProtected() = 0;  // 0: yes, PasswordProtectionDisabled: no
    virtual tuva::result_t CheckPassword(Token* token, Reason reason) = 0;  // returns IPHandler's result
    virtual tuva::result_t Stop(std::string_view profile, Token* token) = 0;
    virtual tuva::result_t Import(std::u16string_view path, Token* token) = 0;  // of a settings file
    virtual tuva::result_t Exit(Token* token) = 0;
    virtual tuva::result_t SetProductSettingsFlag(bool value) = 0;
    virtual tuva::result_t RequestUninstallApproval() = 0;  // 0x80000045: the user refuses

    // Questions to the user interface. SendItemPairRequest needs a token only if there is password
    // protection.
    virtual tuva::result_t SendItemRequest(std::u16string_view item) = 0;
    virtual tuva::result_t SendItemPairRequest(std::u16string_view first, std::u16string_view second,
                                               bool flag, Token* token) = 0;
    virtual tuva::result_t SendGuiRequest() = 0;
    virtual tuva::result_t SendSafeBankingRequest(std::uint32_t reserved) = 0;
    virtual tuva::result_t SendEmptyRequest() = 0;

    virtual tuva::result_t ConnectToTolk(std::string_view login, std::string_view password) = 0;
    virtual tuva::result_t DisconnectFromTolk() = 0;
    virtual tuva::result_t GetLastSuccessfulUpdate(std::uint64_t& ticks) = 0;  // all bits set: never
    // `result` is 0 if the page has a login form, and 0x8000004C if not.
    virtual tuva::result_t CheckWebFormPresence(std::string_view url, tuva::result_t& result) = 0;

    // Operations 3 to 5 call EnableChannel, DisableChannel, and GetChannelState of the host's ITraceControl.
    virtual tuva::result_t CallTracesControlOperation3(std::uint32_t channel, std::uint32_t level) = 0;
    virtual tuva::result_t CallTracesControlOperation4(std::uint32_t channel) = 0;
    virtual tuva::result_t CallTracesControlOperation5(std::uint32_t channel, std::uint32_t& level,
                                                       bool& enabled) = 0;
    virtual tuva::result_t CallDriversTraceControl(std::uint32_t level) = 0;
    virtual tuva::result_t CallRotateTraceControl(std::uint32_t first, std::uint32_t second) = 0;
    // Returns 0x80000221 on timeout.
    virtual tuva::result_t WaitForUiConnected(std::uint32_t seconds) = 0;
};

// Only GenerateFastFail checks a token. Code that passes this interface to another process must authorize
// that process.
struct IShellServiceFacadeExt : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x099D32E9};
    using Token = IShellServiceFacade::Token;

    virtual tuva::result_t StopProfile(std::string_view profile) = 0;
    virtual tuva::result_t ImportSettings(std::u16string_view path) = 0;
    virtual tuva::result_t ExitProduct() = 0;
    virtual tuva::result_t EnableSelfProtection(bool enable, bool& changed) = 0;  // 1: no change needed
    virtual tuva::result_t GetServiceFilters(tuva::string16_t& filters) = 0;
    virtual tuva::result_t GetProductHotfix(tuva::string16_t& name) = 0;
    virtual tuva::result_t WaitForBasesLoaded() = 0;
    virtual tuva::result_t ImportProfilesFromRegistry(std::u16string_view path) = 0;
    // Operations 3 and 4 call GetServiceSettings and SetServiceSettings of the host's IServiceManager.
    virtual tuva::result_t CallServiceManagerOperation3(std::u16string_view service,
                                                        tuva::any_struct_t& settings) = 0;
    virtual tuva::result_t CallServiceManagerOperation4(std::u16string_view service,
                                                        const tuva::any_struct_t& settings) = 0;
    virtual tuva::result_t GenerateFastFail(Token* token) = 0;  // terminates the service immediately
};

}  // namespace product_platform
