/*
 * Checks who may import, export, upgrade or reset settings: the facade and the secured control are
 * real registered objects, while everything they call is one fake. The fake writes each settings
 * operation and each confirmation request into a single string, so a test sees both what was
 * called and in which order. Its answers for protection, permission and confirmation are plain
 * fields that tests change between calls. A refused operation must return the right status and
 * also leave no trace of the real import or export.
 */
#include "bl/migration/settings_control.h"

#include <future>

#include "bl/core/product_info.h"
#include "bl/notifications/ui_sessions.h"
#include "testing/logic_test.h"
#include "tuva/host/settings_control.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/registry.h"

namespace bl::shell {
// Registered only by the tests that pass tokens; until then an authenticated import is denied.
extern const product_platform::LogicRegistryRecord kShellServiceFacade;
}

namespace bl::migration {

extern const product_platform::LogicRegistryRecord kPHandler, kSettingsControlFacade;

namespace {

using namespace huxwend_common;
using namespace huxwend_common::authentication;
using namespace product_platform;
using namespace tuva;

// Stands behind six interfaces at once, so that a confirmation and the operation after it land in
// the same log. Methods answering eNotImplemented would surface as an unexpected status if the
// tested code came to rely on them.
struct FakeHost final
    : Implements<ISettingsControl, upgrade::IProductSettingsUpgrader, IPasswordProtectionManager,
                 IPermissionChecker, secure_desktop::ISecureDesktopController, pp::IUiSessionsProvider> {
    result_t Import(std::u16string_view) override { return Note("import"); }
    result_t Export(std::u16string_view) override { return Note("export"); }
    // Adds the flags to the entry, so the log tells this overload from the one without flags.
    result_t Import(std::u16string_view, std::uint32_t flags) override {
        return Note("import " + std::to_string(flags));
    }
    result_t Export(std::u16string_view, std::uint32_t flags) override {
        return Note("export " + std::to_string(flags));
    }
    result_t Upgrade(std::u16string_view, upgrade::ImportMode mode, std::uint32_t) override {
        return Note("upgrade " + std::to_string(mode));
    }

    result_t IsPasswordProtectionEnabled() override { return protection; }
    result_t GetPasswordProtectionMode(PasswordProtectionMode&) override { return eNotImplemented; }
    result_t GetLogin(string16_t&) override { return eNotImplemented; }
    result_t GetUiSessions(vector_t<UiSessionInfo>&) override { return sOk; }
    result_t CheckPermission(IAuthenticationToken*, Reason) override { return permission; }
    result_t CheckPermissionAndReport(IAuthenticationToken*, Reason) override { return eNotImplemented; }
    result_t RequestSecureDesktop(Reason reason, secure_desktop_request_mode, const char16_t*,
                                  std::int32_t& verdict) override {
        // The comma runs the assignment first and then returns the result of Note. A refusal is
        // therefore a successful call with a verdict of 0, not an error status.
        return verdict = confirms, Note("ask " + std::to_string(static_cast<int>(reason)));
    }

    // Appends the entry before the comma and returns sOk after it, so logged operations succeed.
    result_t Note(const std::string& call) { return calls += call + ";", sOk; }

    std::string calls;
    result_t protection = sOk, permission = sOk;
    bool confirms = true;
};

struct FakeToken final : Implements<IAuthenticationToken> {
    result_t IsValid(Reason) override { return eNotImplemented; }
    result_t GetLogin(string16_t&) override { return eNotImplemented; }
    result_t GetTokenType(TokenType&) override { return eNotImplemented; }
};

struct SettingsControlTest : vesp::LogicTest {
    // Members are initialized before the constructor body runs, so fake can be used here although
    // it is declared further down.
    SettingsControlTest() {
        machine.registry().SetText(
            u"HKLM\\" + product_info::GetProductInfo().GetProductEnvironmentRegistryPath(), u"ProductType",
            u"vesp");
        Put<ISettingsControl>(fake);
        Put<upgrade::IProductSettingsUpgrader>(fake);
        Put<IPermissionChecker>(fake);
        Put<secure_desktop::ISecureDesktopController>(fake);
        Put<IPasswordProtectionManager>(fake);
        Put<pp::IUiSessionsProvider>(fake);
        Register(kPHandler);
        Register(kSettingsControlFacade);
    }

    InterfacePtr<ISecuredSettingsControl> control() { return Get<ISecuredSettingsControl>(); }
    // Returns the log and empties it, so each check sees only the calls made since the last one.
    std::string TakeCalls() { return std::exchange(fake->calls, {}); }

    const InterfacePtr<FakeHost> fake = Make<FakeHost>();
    const InterfacePtr<FakeToken> token = Make<FakeToken>();
};

TEST_F(SettingsControlTest, RequiresTheUsersConfirmation) {
    const auto facade = Get<ISettingsControlFacade>();
    for (const bool confirms : {true, false}) {
        fake->confirms = confirms;
        const result_t expected = confirms ? sOk : eOperationCancelled;
        // The plain export asks nobody and succeeds even when the user refuses; the calls below
        // need a confirmation.
        EXPECT_EQ(facade->ExportSettings(u"f"), sOk);
        EXPECT_EQ(facade->ExportSettingsTo(u"f", 4), expected);
        EXPECT_EQ(facade->ImportSettingsFrom(u"f", 4), expected);
        EXPECT_EQ(facade->UpgradeSettings(u"f", upgrade::SettingsImport), expected);
        EXPECT_EQ(control()->ImportSettings(u"f"), expected);
        // Reason 39 goes with export and 38 with import and upgrade. On refusal the questions
        // remain, but the operations behind them are missing.
        EXPECT_EQ(TakeCalls(), confirms
                                   ? "export;ask 39;export 4;ask 38;import 4;ask 38;upgrade 2;ask 38;import;"
                                   : "export;ask 39;ask 38;ask 38;ask 38;");
    }
    // The loop ended with confirms set to false, so the reset is asked for with reason 37 and
    // cancelled.
    EXPECT_EQ(control()->ResetToDefault(), eOperationCancelled);
    EXPECT_EQ(TakeCalls(), "ask 37;");
}

TEST_F(SettingsControlTest, ChecksTheTokenOnlyIfProtectionIsOn) {
    EXPECT_EQ(control()->ImportSettingsAuthenticated(u"f", token.get()), eAccessDenied);  // no facade to ask
    Register(shell::kShellServiceFacade);
    // With protection off the import passes without a token, even though permission would be
    // denied. An error while reading the protection state is passed on, not taken as off. With
    // protection on, a missing token is denied, a denied permission makes CanImport answer sFalse,
    // a permission of sFalse becomes PasswordProtectionDisabled, and other errors pass through.
    const struct {
        result_t protection, permission;
        bool hasToken;
        result_t canImport;
    } cases[] = {
        {sFalse, eAccessDenied, false, sOk},
        {eUnexpected, sOk, true, eUnexpected},
        {sOk, sOk, true, sOk},
        {sOk, sOk, false, eAccessDenied},
        {sOk, eAccessDenied, true, sFalse},
        {sOk, sFalse, true, PasswordProtectionDisabled},
        {sOk, eNotReady, true, eNotReady},
    };
    for (const auto& [protection, permission, hasToken, canImport] : cases) {
        fake->protection = protection, fake->permission = permission;
        IAuthenticationToken* const shown = hasToken ? token.get() : nullptr;
        EXPECT_EQ(control()->CanImport(u"f", shown), canImport);
        // CanImport answers a question, so a denial is sFalse there; the import itself has to turn
        // it into eAccessDenied, since sFalse could be taken for success.
        EXPECT_EQ(control()->ImportSettingsAuthenticated(u"f", shown),
                  canImport == sFalse ? eAccessDenied : canImport);
        // No question to the user is logged: here the token check takes the place of the
        // confirmation.
        EXPECT_EQ(TakeCalls(), canImport == sOk ? "import;" : "");
    }
}

TEST_F(SettingsControlTest, ExportsForTheSystemWithoutAToken) {
    Register(shell::kShellServiceFacade);
    // Protection is on by default in the fake, yet the account the test starts under needs no
    // token.
    EXPECT_EQ(control()->ExportSettings(u"f", nullptr), sOk);
    EXPECT_EQ(TakeCalls(), "export;");

    // The control is obtained in the capture, before the account changes, so only the calls
    // themselves run as the user.
    machine.accounts().RunAs(u"User", [&, secured = control()] {
        EXPECT_EQ(secured->ExportSettings(u"f", nullptr), eAccessDenied);
        EXPECT_EQ(secured->ExportSettings(u"f", token.get()), sOk);
        // Export differs from import here: with protection off a user's token does not let the
        // call through, it yields PasswordProtectionDisabled.
        fake->protection = sFalse;
        EXPECT_EQ(secured->ExportSettings(u"f", token.get()), PasswordProtectionDisabled);
    });
    // Of the three attempts as the user, only the one with a token and protection on reached the
    // host.
    EXPECT_EQ(TakeCalls(), "export;");
}

}  // namespace
}  // namespace bl::migration
