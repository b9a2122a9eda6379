/*
 * Sends requests to the secure desktop controller, with a fake policy, token manager, session
 * source and prompt host around it. Request plays a calling process and packs the prompt shown,
 * the verdict or error, and the reported token into one string, which the tests compare. The tests
 * steer the outcome by changing fields of the fakes between requests. An approval remembered by
 * the controller carries over to later requests of the same test, so tests that need a prompt each
 * time set timeToLive to 0.
 */
#include <limits>

#include "secure_desktop_fixture.h"
#include "tuva/host/compatibility_settings.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"

namespace huxwend_common::secure_desktop {
namespace {

using namespace authentication;
using namespace std::chrono_literals;

// Validity is fixed when the token is made, and the name tells the tests which kind of token gave
// access.
struct FakeToken final : tuva::Implements<IAuthenticationToken> {
    FakeToken(std::string name, bool valid) : name(std::move(name)), valid(valid) {}
    result_t IsValid(Reason) override { return valid ? sOk : tuva::eAccessDenied; }
    result_t GetLogin(tuva::string16_t&) override { return sOk; }
    result_t GetTokenType(TokenType&) override { return sOk; }

    const std::string name;
    const bool valid;
};

struct FakeTokens final : tuva::Implements<IAuthenticationManager, IAuthenticationEventReporter> {
    // Succeeds for a wrong login too: "eve" yields a token whose IsValid fails, so the refusal
    // comes from the check and not from the creation.
    result_t CreateToken(std::u16string_view login, ProtectedBlock, Token& token) override {
        return token = tuva::Make<FakeToken>("typed", login == u"anna"), sOk;
    }
    result_t CreatePasswordToken(const tuva::any_struct_t&, Token&) override {
        return tuva::eInvalidArgument;
    }
    result_t CreateCurrentUserToken(Token& token) override {
        return token = tuva::Make<FakeToken>("user", userMay), sOk;
    }
    // The token is valid only if all three names arrive in their own places, so swapped or lost
    // arguments show up as a refused card.
    result_t CreateSmartCardToken(std::u16string_view reader, std::u16string_view container, ProtectedBlock,
                                  std::u16string_view login, Token& token) override {
        return token = tuva::Make<FakeToken>("card", reader == u"R" && container == u"C" && login == u"L"),
               sOk;
    }
    result_t ReportAuthorizationEvent(IAuthenticationToken*, Reason, result_t) override { return sOk; }
    // The cast needs each reported token to be a FakeToken. Names are appended, so two reports
    // within one request would read "useruser".
    result_t ReportTokenAccessEvent(IAuthenticationToken* token, Reason) override {
        return reported += static_cast<FakeToken*>(token)->name, sOk;
    }

    bool userMay = false;
    std::string reported;
};

// Gives out the same host for each session and keeps the id asked for in last, which stays
// unchanged when a request is answered without a prompt.
struct FakeSessions final : tuva::Implements<ISecureDesktopSessions, tuva::ISecureDesktopSupport> {
    result_t Create(SessionId id, InterfacePtr<ISecureDesktopSession>& session) override {
        last = id;
        return session = host, sOk;
    }
    result_t RemoveSession(SessionId) override { return sOk; }
    result_t RemoveSessions() override { return sOk; }

    const InterfacePtr<FakeHost> host = tuva::Make<FakeHost>();
    SessionId last = 0;
};

struct SecureDesktopControllerTest : SecureDesktopFixture {
    SecureDesktopControllerTest() {
        locator->AddAll(tokens);
        locator->AddAll(sessions);
        // These credentials make a valid token later, so an approval given at the default prompt
        // can be used again.
        host.credentials = tuva::any_struct_t(tuva::PasswordAnswer{u"anna"});
        machine.accounts().LogOn(u"Guest", 2);
    }

    // Returns the prompt, the verdict or error, and the reported token: "confirm:1:user".
    std::string Request(Reason reason = Reason::Exit, Mode mode = Mode::Default, winapi::DWORD session = 2) {
        // Must stay in scope until the request returns, because it makes this thread appear to
        // serve a call from the new process, whose session the controller looks up.
        const winapi::ScopedRpcCall call(
            machine.processes().Add({.path = u"C:\\ui.exe", .session = session}));
        // The controller must leave this -1 alone when it fails and overwrite it when it succeeds,
        // as the check after the call demands.
        std::int32_t verdict = -1;
        const result_t result =
            Service<ISecureDesktopController>()->RequestSecureDesktop(reason, mode, u"", verdict);
        EXPECT_EQ(Failed(result), verdict == -1);
        // Taking the texts with exchange empties them, so each result describes a single request.
        return std::exchange(host.asked, {}) + ":" +
               (Failed(result) ? std::string(tuva::GetResultCodeText(result)) : std::to_string(verdict)) +
               ":" + std::exchange(tokens->reported, {});
    }

    const InterfacePtr<FakeTokens> tokens = tuva::Make<FakeTokens>();
    const InterfacePtr<FakeSessions> sessions = tuva::Make<FakeSessions>();
    // Refers to an object owned by sessions, so it has to be declared after it: members are
    // initialized in the order of declaration.
    FakeHost& host = *sessions->host;
};

TEST_F(SecureDesktopControllerTest, ChecksThePolicyAndTheCallerBeforePrompting) {
    constexpr winapi::DWORD kAdministrator = 1, kGuest = 2;
    const struct {
        bool passwordRequired, confirms, userMay;
        Mode mode;
        winapi::DWORD session;
        const char* outcome;
        // A row that omits this expects the policy to see the mode of the request. The last two
        // rows differ: AdminPassword from session 1 reaches the policy as CallerIsAdministrator if
        // no password is required, and as Default if one is.
        Mode forPolicy = mode;
    } cases[] = {
        {false, false, false, Mode::Default, kGuest, ":1:"},
        {false, true, true, Mode::Default, kGuest, "confirm:1:"},
        {true, false, false, Mode::Default, kGuest, "password:1:"},
        {true, false, true, Mode::Default, kGuest, ":1:user"},
        {true, true, true, Mode::Default, kGuest, "confirm:1:user"},
        {true, false, false, Mode::TokenOnly, kGuest, ":0:"},
        {true, false, true, Mode::TokenOnly, kGuest, ":1:user"},
        {true, true, false, Mode::TokenOnly, kGuest, "password:1:"},
        {true, false, true, Mode::AdminPassword, kGuest, "admin:1:"},
        {false, false, false, Mode::AdminPassword, kAdministrator, ":1:", Mode::CallerIsAdministrator},
        {true, true, false, Mode::AdminPassword, kAdministrator, "password:1:", Mode::Default},
    };
    // With no lifetime, an approval in one row cannot answer the next.
    host.timeToLive = 0;
    for (const auto& each : cases) {
        policy->passwordRequired = each.passwordRequired;
        policy->confirms = each.confirms;
        tokens->userMay = each.userMay;
        EXPECT_EQ(Request(Reason::Exit, each.mode, each.session), each.outcome) << &each - cases;
        EXPECT_EQ(policy->lastMode, each.forPolicy) << &each - cases;
    }
    EXPECT_EQ(Request(Reason::Exit, Mode::Default, 0xFFFFFFFF), ":1:");
    policy->denied = true;
    EXPECT_EQ(Request(), ":0:");
    policy->ofCallContext = tuva::sFalse;
    // The request must end in an error text instead of a verdict 0 or 1; which error it is stays
    // open.
    EXPECT_THAT(Request(), testing::Not(testing::ContainsRegex(":[01]:")));
}

TEST_F(SecureDesktopControllerTest, RemembersAnApprovalInItsSessionUntilItExpires) {
    EXPECT_EQ(Request(), "password:1:");
    // From here on a prompt refuses, so a verdict of 1 can come only from the remembered approval.
    // It lasts 60 seconds: at 59 it still serves another reason, but not Uninstall, the admin mode
    // or session 1, and at 60 it is gone.
    host.verdict = 0;
    Advance(59s);
    EXPECT_EQ(Request(Reason::ChangeSettings), ":1:typed");
    EXPECT_EQ(Request(Reason::Uninstall), "password:0:");
    EXPECT_EQ(Request(Reason::Exit, Mode::AdminPassword), "admin:0:");
    EXPECT_EQ(Request(Reason::Exit, Mode::Default, 1), "password:0:");
    Advance(1s);
    EXPECT_EQ(Request(), "password:0:");

    host.verdict = 1;
    // The extreme lifetimes would overflow if simply added to the current time. The smallest must
    // count as expired, so the second request prompts again, and the largest as still valid.
    for (const auto& [life, again] : {std::pair(std::numeric_limits<std::int64_t>::min(), "password:1:"),
                                      {std::numeric_limits<std::int64_t>::max(), ":1:typed"}}) {
        host.timeToLive = life;
        Request();
        EXPECT_EQ(Request(), again);
    }
}

TEST_F(SecureDesktopControllerTest, ChecksRememberedCredentialsIfAPasswordIsRequired) {
    const std::pair<tuva::any_struct_t, const char*> cases[] = {
        {tuva::any_struct_t(tuva::SmartCardAnswer{u"R", u"C", {}, u"L"}), ":1:card"},
        {tuva::any_struct_t(tuva::PasswordAnswer{u"eve"}), "password:1:"},
        {tuva::any_struct_t(), "password:1:"},
    };
    for (const auto& [typed, again] : cases) {
        // An hour outlasts the 60 seconds of the previous round's approval, so the first request
        // prompts and takes the new credentials.
        Advance(1h);
        host.credentials = typed;
        Request();
        EXPECT_EQ(Request(), again);
    }
    policy->passwordRequired = false;
    policy->confirms = true;
    // The last round left an approval with empty credentials. It failed while a password was
    // required, but is enough when just a confirmation is asked for.
    EXPECT_EQ(Request(), ":1:");
}

TEST_F(SecureDesktopControllerTest, ApprovesOnlyIfThePromptHostReturnsVerdictOne) {
    host.verdict = 7;
    EXPECT_EQ(Request(), "password:0:");
    host.verdict = 1;
    host.result = tuva::eNotReady;
    EXPECT_EQ(Request(), "password:Not ready:");
    host.result = sOk;
    // An approval that comes with neither a password nor a smart card answer has to end as an
    // error, although the verdict is 1.
    host.credentials = tuva::any_struct_t(tuva::SingleSwitchSettings1());
    EXPECT_EQ(Request(), "password:Invalid argument:");
    host.verdict = 0;
    EXPECT_EQ(Request(), "password:0:");  // none of these was remembered
}

TEST_F(SecureDesktopControllerTest, FindsTheSessionAndTheTokenOfARemoteCaller) {
    const auto remote = tuva::Make<FakeRemoteCall>();
    locator->Add<ost::IRemoteCallState>(remote);
    // A remembered approval would skip the session lookup and leave an old id in last.
    host.timeToLive = 0;
    const auto session = [&] { return Request(), sessions->last; };
    EXPECT_EQ(session(), kRemoteSession | 7);
    // The fake still writes 7, so the 2 shows that its number counts only with sOk; otherwise the
    // session of the calling process is used.
    remote->state = tuva::sFalse;
    EXPECT_EQ(session(), 2u);
    remote->state = tuva::eUnexpected;  // so the thread's token is used
    EXPECT_EQ(session(), 2u);
    // The 9 comes from ofContext and, unlike the 7 above, carries no kRemoteSession flag.
    policy->useCallContext = true;
    EXPECT_EQ(session(), 9u);
    remote->caller = tuva::Make<FakeToken>("far", true);
    EXPECT_EQ(Request(), ":1:far");
}

TEST_F(SecureDesktopControllerTest, RefusesACallerWhoseSessionIsUnknown) {
    // Called without the ScopedRpcCall that Request sets up, so there is no calling process to
    // take a session from. The refusal must come without a prompt.
    EXPECT_FALSE(ConfirmSettingsOperation(*locator, Reason::ChangeSettings, Mode::Default));
    EXPECT_EQ(host.asked, "");
}

TEST_F(SecureDesktopControllerTest, PassesTheKeyboardLayoutShortcutToThePromptOnWindows7) {
    machine.facts().SetVersion(6, 1, 7601);
    host.timeToLive = 0;
    Request();
    EXPECT_EQ(host.toggle, u"1");
    // The setting is looked up under the SID of the user logged on to session 2. Widening it
    // character by character works because a SID is plain ASCII.
    const std::string guest = machine.accounts().Find(u"Guest")->sid;
    machine.registry().SetText(
        u"HKU\\" + std::u16string(guest.begin(), guest.end()) + u"\\Keyboard Layout\\Toggle", u"Hotkey",
        u"2");
    Request();
    EXPECT_EQ(host.toggle, u"2");
}

using UnbuiltGuardTest = SecureDesktopFixture;

// The plain fixture has no ISecureDesktopSupport, and the guard refuses even though the policy
// asks for no password. Once the service is added the same call passes, so the earlier failure
// must not be remembered.
TEST_F(UnbuiltGuardTest, RefusesWhileTheControllerCannotBeCreated) {
    policy->passwordRequired = false;
    EXPECT_FALSE(ConfirmSettingsOperation(*locator, Reason::ChangeSettings, Mode::Default));
    Put<tuva::ISecureDesktopSupport>(tuva::Make<FakeSessions>());
    EXPECT_TRUE(ConfirmSettingsOperation(*locator, Reason::ChangeSettings, Mode::Default));
}

}  // namespace
}  // namespace huxwend_common::secure_desktop
