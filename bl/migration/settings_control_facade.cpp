// Decides who may export, import, and reset the settings.
#include "bl/core/logic.h"
#include "bl/core/product_id.h"
#include "bl/migration/settings_control.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/security/outside_calls.h"
#include "bl/shell/shell_service_facade.h"
#include "settings_reset.h"
#include "tuva/expect.h"
#include "tuva/host/self_defence.h"
#include "tuva/host/settings_control.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/token.h"

namespace bl::migration {
namespace {

using namespace product_platform;
using namespace tuva;
using huxwend_common::authentication::Reason;
using windows::AccessToken;

bool IsSystemAccount(const AccessToken& token) {
    using enum security::WellKnownPrincipal;
    return std::ranges::any_of(std::array{LocalSystem, LocalService, NetworkService}, [&](auto account) {
        security::PrincipalId sid;
        return Succeeded(GetWellKnownPrincipalSid(account, sid)) && IsTokenMemberOf(sid, token) == sOk;
    });
}

class SettingsControlFacade final
    : public Logic<SettingsControlFacade, ManagedByHost, MayUse<pp::IUiSessionsProvider>,
                   Publishes<ISettingsControlFacade, ISecuredSettingsControl>> {
public:
    static constexpr ClassId kClassId{0x2CD0E157};
    static constexpr char kName[] = "SettingsControlFacade";

    explicit SettingsControlFacade(Context context) : Logic(std::move(context)) {
        Check(GetInterfaceNoThrow(locator(), settingsControl_));
        Check(GetInterfaceNoThrow(locator(), settingsUpgrader_));
    }

    // --- Internal callers

    result_t ExportSettings(std::u16string_view path) override { return settingsControl_->Export(path); }
    result_t ExportSettingsTo(std::u16string_view path, std::uint32_t flags) override {
        return Confirmed(Reason::ExportSettings, [&] { return settingsControl_->Export(path, flags); });
    }
    result_t ImportSettingsFrom(std::u16string_view path, std::uint32_t flags) override {
        return Confirmed(Reason::ImportSettings, [&] { return settingsControl_->Import(path, flags); });
    }
    result_t UpgradeSettings(std::u16string_view path, upgrade::ImportMode mode) override {
        return Confirmed(Reason::ImportSettings, [&] { return settingsUpgrader_->Upgrade(path, mode, 0); });
    }

    // --- External callers

    result_t ExportSettings(const char16_t* path, Token* token) override {
        if (!path) return eInvalidArgument;
        return Guarded([&] {
            const result_t allowed = MayExport(path, token);
            return allowed == sOk ? ExportSettingsToFile(path) : allowed;
        });
    }

    result_t ImportSettings(const char16_t* path) override {
        if (!path) return eInvalidArgument;
        return Confirmed(Reason::ImportSettings, [&] { return settingsControl_->Import(path); });
    }

    result_t ImportSettingsAuthenticated(const char16_t* path, Token* token) override {
        if (!path) return eInvalidArgument;
        const result_t rc = CanImport(path, token);
        if (rc == sOk) return settingsControl_->Import(path);
        TUVA_TRACE(tracer(), 500) << "CanImport returned rc: " << trace::WriteHex32{Code(rc)};
        return rc == sFalse ? eAccessDenied : rc;
    }

    result_t CanImport(const char16_t*, Token* token) override {
        return Guarded([&] { return CheckAuthentication(token, Reason::ImportSettings); });
    }

    result_t ResetToDefault() override {
        return Confirmed(Reason::ResetSettings, [&] {
            const windows::RevertToSelfScope asService;  // callers may not write settings
            return ResetSettings(locator(), tracer());
        });
    }

private:
    IServiceLocator& locator() const { return *context().locator; }

    bool ConfirmOperation(Reason reason) {
        TUVA_TRACE(tracer(), 700) << "Requesting SD to confirm operations with settings";
        return ConfirmSettingsOperation(locator(), reason,
                                        huxwend_common::secure_desktop_request_mode::Default);
    }

    template <class Operation>
    result_t Confirmed(Reason reason, Operation operation) {
        return Guarded([&] { return ConfirmOperation(reason) ? operation() : eOperationCancelled; });
    }

    // --- Kind of caller

    bool OpenCallersToken(AccessToken& token) const {
        return Succeeded(
            TraceFailure(tracer(), OpenEffectiveToken(token), "GetCurrentThreadEffectiveSecurityContext"));
    }

    bool IsSystemUser() const {
        AccessToken token;
        if (!OpenCallersToken(token)) return false;
        const bool isSystem = IsSystemAccount(token);
        TUVA_TRACE(tracer(), 700) << "Export settings, isSystemUser = " << (isSystem ? "true" : "false");
        return isSystem;
    }

    bool IsAdminUser() const {
        AccessToken token;
        if (!OpenCallersToken(token)) return false;
        const bool isAdmin = IsSystemServiceOrAdministrator(token) == sOk &&
                             GetTokenElevationType(token) == winapi::TokenElevationTypeFull;
        TUVA_TRACE(tracer(), 700) << "Export settings, isAdminUser = " << (isAdmin ? "true" : "false");
        return isAdmin;
    }

    bool IsGuiClient() {
        std::uint32_t clientPid = 0;
        if (Failed(TUVA_TRY(tracer(), GetCallerProcessId(clientPid)))) return false;
        TUVA_TRACE(tracer(), 800) << "IsGuiClient clientPid = " << clientPid;
        auto* const provider = Find<pp::IUiSessionsProvider>();
        vector_t<UiSessionInfo> sessions;
        return TUVA_EXPECT(tracer(), provider) && Succeeded(provider->GetUiSessions(sessions)) &&
               std::ranges::count(sessions, clientPid, &UiSessionInfo::uiProcessId) > 0;
    }

    // --- Tokens

    // Returns 0x80000045 if there is no facade to ask.
    result_t PasswordProtectionState() const {
        InterfacePtr<IShellServiceFacade> shell;
        if (Failed(TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), shell)))) return eAccessDenied;
        return shell->IsPasswordProtected();
    }

    result_t CheckAuthentication(Token* authToken, Reason reason) const {
        if (GetCurrentProductId() == ProductId::Vesp) {
            const result_t state = PasswordProtectionState();
            if (state == PasswordProtectionDisabled) return sOk;
            if (Failed(state)) return state;
        }
        if (!TUVA_EXPECT(tracer(), authToken)) return eAccessDenied;
        InterfacePtr<IPHandler> handler;
        const result_t found = TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), handler));
        return Failed(found) ? found : handler->CheckPassword(authToken, reason);
    }

    // --- Export

    result_t MayExport(std::u16string_view path, Token* token) {
        if (IsSystemUser()) {
            TUVA_TRACE(tracer(), 700) << "Export settings " << path << " from System";
            return sOk;
        }
        if (IsGuiClient()) {
            if (!ConfirmOperation(Reason::ExportSettings)) {
                TUVA_TRACE(tracer(), 700) << "SecureDesktop cancelled";
                return eOperationCancelled;
            }
            TUVA_TRACE(tracer(), 700) << "Export settings by GuiClient " << path;
            return sOk;
        }
        if (!IsAdminUser() && PasswordProtectionState() != sOk) {
            TUVA_TRACE(tracer(), 500) << "Export settings, isPasswordProtected = false";
            return PasswordProtectionDisabled;
        }
        const result_t rc = CheckAuthentication(token, Reason::ExportSettings);
        TUVA_TRACE(tracer(), 700) << "CheckAuthentication, rc = " << rc;
        if (rc != sOk) return rc == sFalse ? eAccessDenied : rc;
        TUVA_TRACE(tracer(), 700) << "Export settings by authentication " << path;
        return sOk;
    }

    bool IsOutFileProtected(std::u16string_view path) const {
        const windows::RevertToSelfScope asService;  // callers may not see the product's folders
        std::uint32_t attributes = 0;
        InterfacePtr<ISelfDefenceControl> defence;
        return Succeeded(filesystem::GetFileAttributes(path, attributes)) &&
               Succeeded(TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), defence))) &&
               TUVA_TRY(tracer(), defence->IsFileProtected(path)) == sOk;
    }

    result_t ExportSettingsToFile(std::u16string_view settingsFilePath) const {
        if (!TUVA_EXPECT(tracer(), !IsOutFileProtected(settingsFilePath))) return eUnexpected;
        InterfacePtr<ISettingsControl> control;
        const result_t found = TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), control));
        return Failed(found) ? found : control->Export(settingsFilePath);
    }

    InterfacePtr<ISettingsControl> settingsControl_;
    InterfacePtr<upgrade::IProductSettingsUpgrader> settingsUpgrader_;
};

}  // namespace

extern const LogicRegistryRecord kSettingsControlFacade = LogicRegistryRecord::Of<SettingsControlFacade>();

}  // namespace bl::migration
