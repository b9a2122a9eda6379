/*
 * Tests the product's password protection on a simulated machine with its own accounts, files,
 * clock and processes. Tests type console commands through Run, or build a token from a login, a
 * smart card or the current user and pass it to the permission checker. Settings that tests can't
 * conveniently reach by command are written straight into the "Product" profile, where the next
 * check picks them up. The product must be started before a test asks it for a service or a token.
 * Later tests inject failures, or register their own services in the host's locator, to see that
 * access is denied when something can't be read.
 */
#include "bl/security/authentication.h"
#include "bl/security/authorization_events.h"
#include "host/process/installation.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/services.h"
#include "testing/product/product_test.h"
#include "tuva/host/authentication_services.h"
#include "winapi/files.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using namespace huxwend_common;
using namespace huxwend_common::authentication;
using ::testing::Not;
using tuva::eAccessDenied;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using Mode = secure_desktop_request_mode;
using Token = IAuthenticationManager::Token;

// Complete command outputs, line break included, because the tests compare them with EXPECT_EQ.
constexpr char kOff[] = "Password protection is off.\n", kGranted[] = "Access granted.\n",
               kDenied[] = "password: Access denied\n";
// Area bits. Reason::ChangeSettings asks for bit 0x1 and Reason::Exit for bit 0x8, so an account
// allowed only 8 fails a check for 1.
constexpr std::uint32_t kSettingsArea = 0x1, kExitArea = 0x8;

// The view carries its length, so a principal with an embedded NUL reaches the rule whole.
ost::AclRule Rule(std::string_view principal, std::uint32_t allowed, std::uint32_t askPassword = 0) {
    ost::AclRule rule;
    rule.principal += principal;
    rule.allowedAreas = allowed;
    rule.askPasswordAreas = askPassword;
    return rule;
}

struct PasswordTest : ProductTest {
    // Tokens local to a test are gone by now, and Stop ends the product, so a token, profile or
    // logon handle that is still open has leaked.
    void TearDown() override {
        Stop();
        for (const char* kind : {"Token of", "Profile of", "Logon process"})
            EXPECT_THAT(machine.OpenHandles(), Not(::testing::Contains(HasSubstr(kind))));
    }

    // Protection is off at this point, so setting the password needs no answer with older
    // credentials.
    void StartProtected() {
        Start();
        Run("password set anna secret");
    }

    // Reads the whole profile, edits the password part and writes it back, so other settings
    // survive and no password is asked for. A failed ASSERT leaves only this function; the calling
    // test goes on.
    void Change(const std::function<void(ost::PasswordProtectionSettings&)>& change) {
        ost::ITaskManager& tasks = ost::GetTaskManager(*host().locator);
        ost::cBLSettings settings;
        ASSERT_EQ(tasks.GetProfileInfo("Product", settings), ost::sOk);
        change(settings.passwordProtection);
        ASSERT_EQ(tasks.SetProfileInfo("Product", settings, nullptr, 0), ost::sOk);
    }
    // Replaces the whole rule list, so rules from an earlier call don't add up with these.
    void SetRules(std::initializer_list<ost::AclRule> rules) {
        Change([&](auto& protection) { protection.aclRules.assign(rules); });
    }
    // Adds an account that has the product's current password.
    void AddAccount(std::u16string_view login, std::uint32_t allowed) {
        // Hash and salt are copied by value, so a later change of the product's password leaves
        // this account with the old one.
        Change([&](auto& protection) {
            ost::PasswordAccount& account = protection.accounts.emplace_back();
            account.login = login;
            account.passwordHash = protection.passwordHash;
            account.passwordSalt = protection.passwordSalt;
            account.allowedAreas = allowed;
        });
    }

    // Token and credential calls take passwords in this protected form, made by the product's own
    // protector.
    tuva::SecureBytes Block(std::u16string_view text) { return Protect(*Get<tuva::IDataProtector>(), text); }
    // Creating the token must succeed even for a wrong password or a damaged block. The
    // credentials are judged later, when permission is checked.
    Token Login(std::u16string_view login, const tuva::SecureBytes& password) {
        Token token;
        tuva::Check(Get<IAuthenticationManager>()->CreateToken(login, password, token));
        return token;
    }
    // Neither the card nor the PIN has to be right here. The login is passed as "Bob" while the
    // machine account is "bob".
    Token Card(const tuva::SecureBytes& pin) {
        Token token;
        tuva::Check(
            Get<IAuthenticationManager>()->CreateSmartCardToken(u"Reader", u"Key", pin, u"Bob", token));
        return token;
    }
    // The manager is fetched before switching accounts, so only the token's creation runs as the
    // given user. The token keeps that identity after RunAs returns.
    Token CurrentUser(std::u16string_view user) {
        Token token;
        const auto manager = Get<IAuthenticationManager>();
        machine.accounts().RunAs(user, [&] { tuva::Check(manager->CreateCurrentUserToken(token)); });
        return token;
    }
    // Wrong passwords delay commands.
    std::string Run(std::string_view line) { return RunLong(line); }
    result_t Permission(const Token& token, Reason reason = Reason::ChangeSettings) {
        return Get<IPermissionChecker>()->CheckPermission(token.get(), reason);
    }
    // Asks about Reason::Exit, not the default reason of Permission. An empty token passes a null
    // pointer, which stands for a caller without credentials.
    result_t PermissionWithReport(const Token& token) {
        result_t result{};
        const auto checker = Get<IPermissionChecker>();
        machine.clock().RunThrough(
            [&] { result = checker->CheckPermissionAndReport(token.get(), Reason::Exit); });
        return result;
    }
    // Reader and key match those used by Card, and 1234 is the right PIN. The returned string
    // identifies Bob as the principal of a rule.
    std::string AddBobWithCard() {
        machine.accounts().InsertCard({u"Reader", u"Key", u"bob"}, u"1234");
        return machine.accounts().AddUser(u"bob", false, u"one");
    }
};

// --- Console commands

TEST_F(PasswordTest, ProtectsTheProductUntilThePasswordIsRemoved) {
    Start();
    EXPECT_EQ(Run("password check"), kOff);
    EXPECT_THAT(Run("password set \"\" secret"), HasSubstr("can't be empty"));
    EXPECT_EQ(Run("password set anna secret"), "Password protection is on.\n");
    // Restart runs after each pass, so the second pass proves that the password survives a
    // restart.
    for (int run = 0; run < 2; ++run, Restart()) {
        EXPECT_EQ(Run("password check anna secret"), kGranted);
        // Logins are case-sensitive, and an empty password isn't a wildcard. Without credentials
        // the check falls back on the current Windows user, who has no rights here.
        for (const char* words : {" anna wrong", " Anna secret", " anna \"\"", ""})
            EXPECT_EQ(Run(std::string("password check") + words), kDenied) << words;
    }
    Run("events on");
    EXPECT_THAT(Run("password check anna secret"), HasSubstr("\"anna\" may change settings."));
    EXPECT_THAT(Run("password check"), HasSubstr("\"TESTPC\\User\" may not change settings."));
    Run("events off");

    // Changing an existing password has to be confirmed with the old credentials, which the next
    // command supplies.
    Run("password set anna other");
    Run("answer anna secret");
    EXPECT_EQ(Run("password check anna secret"), kDenied);
    EXPECT_EQ(Run("password check anna other"), kGranted);
    Run("password off");
    Run("answer anna other");
    // Even a wrong password now reports that protection is off, so the removal was saved as well.
    Restart();
    EXPECT_EQ(Run("password check anna wrong"), kOff);
}

// Covers "password admin", which checks Windows credentials, not the product's login and password.
TEST_F(PasswordTest, RecognizesTheCredentialsOfAdministrators) {
    StartProtected();
    Run("user bob one");
    Run("user eve two admin");
    // Machine account names ignore case, unlike the product's logins.
    EXPECT_THAT(Run("user Bob three admin"), HasSubstr("already exists"));
    // A bare name, a leading backslash and the machine's own name all lead to the local account;
    // another domain doesn't.
    for (const char* words : {"eve two", "\\eve two", "TESTPC\\eve two"})
        EXPECT_THAT(Run(std::string("password admin ") + words), HasSubstr("Yes")) << words;
    for (const char* words : {"bob one", "eve one", "nobody two", "\"\" two", "OTHER\\eve two"})
        EXPECT_THAT(Run(std::string("password admin ") + words), HasSubstr("No")) << words;
    // Bob's Windows password is right, but no rule gives him an area.
    EXPECT_EQ(Run("password check bob one"), kDenied);

    // The password is correct, but the logon's token can't be read, so the command must deny
    // instead of guessing whether Eve is an administrator.
    machine.Fail("GetTokenInformation", {.error = winapi::ERROR_ACCESS_DENIED, .times = 4});
    EXPECT_EQ(Run("password admin eve two"), kDenied);
}

// Losing the settings file must not switch protection off, whether the file is damaged or deleted.
TEST_F(PasswordTest, KeepsProtectionOnWhenSettingsAreLost) {
    const std::u16string store = std::u16string(kDataFolder) + u"\\profiles.dat";
    StartProtected();
    for (const bool missing : {false, true}) {
        Stop();
        ASSERT_TRUE(machine.files().Exists(store));
        // The cast gives both branches the type void, as the conditional operator requires.
        missing ? void(winapi::DeleteFileW(store.c_str())) : machine.files().Write(store, "damaged");
        EXPECT_THAT(Start(), HasSubstr("stays protected by its password"));
        // The extra restart shows that protection holds beyond the run that noticed the loss.
        Restart();
        EXPECT_EQ(Run("password check"), kDenied);
        EXPECT_EQ(Run("password check anna secret"), kGranted);
    }
    // The password evidently outlives profiles.dat, so turning protection off must clear what is
    // kept elsewhere too. Otherwise the damaged file below would bring the old password back.
    Run("password off");
    Run("answer anna secret");
    Stop();
    machine.files().Write(store, "damaged");
    Start();
    EXPECT_EQ(Run("password check"), kOff);
}

// --- Rules, extra accounts, and smart cards

TEST_F(PasswordTest, AppliesRulesToLogonsCallersAndSmartCards) {
    const std::string bob = AddBobWithCard(), users = "S-1-5-32-545", administrators = "S-1-5-32-544";
    StartProtected();
    // Three ways to prove the same identity. The tokens are made once and reused under each rule
    // set, so the rules must be read at check time.
    const Token tokens[] = {Login(u"bob", Block(u"one")), CurrentUser(u"bob"), Card(Block(u"1234"))};
    // The line number names the failing rule set, since the EXPECT itself sits inside the lambda.
    const auto expect = [&](std::initializer_list<ost::AclRule> rules, result_t result, int line) {
        SetRules(rules);
        for (const Token& token : tokens) EXPECT_EQ(Permission(token), result) << line;
    };
    expect({}, eAccessDenied, __LINE__);
    // Bob's rule allows 0x8 while the check asks for 0x1, and the rule for administrators doesn't
    // apply to him.
    expect({Rule(bob, kExitArea), Rule(administrators, ~0u)}, eAccessDenied, __LINE__);
    // Asking for a password wins over allowing: Bob's own rule covers 0x1, but the rule for his
    // group asks for a password there.
    expect({Rule(bob, ~0u), Rule(users, 0, kSettingsArea)}, eAccessDenied, __LINE__);
    // Asking in area 0x8 doesn't affect a check for 0x1.
    expect({Rule(users, kSettingsArea, kExitArea)}, sOk, __LINE__);
    expect({Rule(bob, kSettingsArea)}, sOk, __LINE__);

    EXPECT_EQ(Permission(Login(u"bob", Block(u"two"))), eAccessDenied);
    EXPECT_EQ(Permission(Card(Block(u"4321"))), eAccessDenied);
    // The last rule set is still active and gives Bob 0x1 only.
    for (const Token& token : tokens) {
        EXPECT_EQ(token->IsValid(Reason::ChangeSettings), sOk);
        EXPECT_EQ(token->IsValid(Reason::Exit), eAccessDenied);
        EXPECT_EQ(token->IsValid(Reason{1000}), eAccessDenied);  // unknown reasons require all areas
    }

    // An area that isn't protected is open to these tokens even though Bob's rule lacks 0x8.
    Change([](auto& protection) { protection.protectedAreas &= ~kExitArea; });
    for (const Token& token : tokens) EXPECT_EQ(Permission(token, Reason::Exit), sOk);
}

TEST_F(PasswordTest, GrantsExtraAccountsOnlyTheirAreas) {
    Start();
    Run("password set anna one");
    // Both accounts are added while the password is "one" and keep it after the product's password
    // becomes "secret".
    AddAccount(u"kid", kExitArea);
    AddAccount(u"bob", kSettingsArea);
    Run("password set anna secret");
    Run("answer anna one");
    EXPECT_EQ(Permission(Login(u"kid", Block(u"one")), Reason::Exit), sOk);
    EXPECT_EQ(Permission(Login(u"kid", Block(u"secret")), Reason::Exit), eAccessDenied);
    EXPECT_EQ(Permission(Login(u"Kid", Block(u"one")), Reason::Exit), eAccessDenied);
    // The password is right, but the command asks for area 1 and the account has 8, and 8 & 1 is
    // 0. The trace below tells this apart from a wrong password.
    EXPECT_EQ(Run("password check kid one"), kDenied);
    EXPECT_THAT(Traces(),
                HasSubstr("user = kid, isLoginAndPwCorrect = true, allowed areas = 8, asked area = 1"));

    const std::string bob = AddBobWithCard();
    EXPECT_EQ(Run("password check bob one"), kGranted);  // no rule for Bob's logon: the extra account counts
    // Once a rule matches Bob's Windows logon, its demand for a password counts and the extra
    // account no longer helps him.
    SetRules({Rule(bob, 0, kSettingsArea)});
    EXPECT_EQ(Run("password check bob one"), kDenied);
}

TEST_F(PasswordTest, IgnoresOtherAccountsWhenOnlyWindowsAccountsCount) {
    // Reports protection as on and restricts it to Windows accounts, whatever the settings say.
    struct Manager final : tuva::Implements<IPasswordProtectionManager> {
        result_t IsPasswordProtectionEnabled() override { return sOk; }
        result_t GetPasswordProtectionMode(PasswordProtectionMode& mode) override {
            return mode = PasswordProtectionMode::SystemAccountsOnly, sOk;
        }
        result_t GetLogin(tuva::string16_t&) override { return sOk; }
    };
    host().locator->AddAll(tuva::Make<Manager>());
    const std::string bob = AddBobWithCard();
    StartProtected();
    AddAccount(u"kid", ~0u);
    // Every bit but the highest, which is enough for a reason that requires all areas.
    SetRules({Rule(bob, 0x7FFFFFFF)});
    EXPECT_EQ(Run("password check anna secret"), kDenied);
    EXPECT_EQ(Run("password check kid secret"), kDenied);
    const Reason allAreas{1000};
    EXPECT_EQ(Permission(Login(u"bob", Block(u"one")), allAreas), sOk);
    EXPECT_EQ(Permission(CurrentUser(u"bob"), allAreas), sOk);
    // The same rule names Bob, yet a card doesn't count as a Windows account in this mode.
    EXPECT_EQ(Permission(Card(Block(u"1234")), allAreas), eAccessDenied);
}

// --- Failures

TEST_F(PasswordTest, RejectsADamagedPasswordBlock) {
    StartProtected();
    tuva::SecureBytes block = Block(u"secret");
    // One flipped bit is enough to make the block unreadable.
    block.back() ^= 1;
    EXPECT_EQ(Permission(Login(u"anna", block)), tuva::eInvalidSize);
    EXPECT_EQ(Permission(Card(block)), tuva::eInvalidSize);
    EXPECT_EQ(Get<IAdminCredentialsChecker>()->CheckAdminCredentials(u"User", block), tuva::eInvalidSize);
    // The damage must be found before Windows is asked, so no logon is attempted with a broken
    // password.
    EXPECT_EQ(machine.Calls("LogonUserW") + machine.Calls("LsaLogonUser"), 0);
}

TEST_F(PasswordTest, DeniesAccessWhenARuleCantBeChecked) {
    const std::string bob = AddBobWithCard();
    StartProtected();
    // A name in place of a SID, an empty string, and a SID followed by a NUL and "x". The explicit
    // length 9 keeps the last two characters; cut at the NUL, the text would be the valid SID of
    // Everyone.
    for (const std::string& principal :
         {std::string("Everyone"), std::string(), std::string("S-1-1-0\0x", 9)}) {
        // Bob's own rule comes first and allows everything, but the bad rule after it still fails
        // the whole check.
        SetRules({Rule(bob, ~0u), Rule(principal, ~0u)});
        EXPECT_TRUE(Failed(Permission(CurrentUser(u"bob"))));
        EXPECT_EQ(Run("password check bob one"), kDenied);
        // The product's own login doesn't depend on the rules, so a bad rule can't lock its owner
        // out.
        EXPECT_EQ(Run("password check anna secret"), kGranted);
    }

    // If the failed group lookup were ignored, the first rule would seem not to apply and Bob's
    // own rule would let him in. The token is made before the failure is set up, so its creation
    // can't be what fails.
    SetRules({Rule("S-1-5-32-545", 0, kSettingsArea), Rule(bob, ~0u)});
    const Token token = CurrentUser(u"bob");
    // The second call reads Bob's groups.
    machine.Fail("GetTokenInformation", {.error = winapi::ERROR_NOT_ENOUGH_MEMORY, .call = 2});
    EXPECT_EQ(Permission(token), tuva::eOutOfMemory);
}

TEST_F(PasswordTest, FailsWhenTheSettingsCantBeRead) {
    struct Provider final : tuva::Implements<ost::IOstrelTaskManagerProvider> {
        result_t GetTaskManager(ost::ITaskManager*& taskManager) override {
            return taskManager = tasks, result;
        }
        ost::ITaskManager* tasks = nullptr;
        result_t result = sOk;
    };
    Start();
    // Fetched before the replacement is registered, because afterwards the locator would return
    // the replacement.
    const auto real = Get<ost::IOstrelTaskManagerProvider>();
    const auto provider = tuva::Make<Provider>();
    host().locator->AddAll(provider);
    // The first pass fails with an error; the second reports success but hands out a null task
    // manager. Both must end in a failure, not in open access.
    for (const result_t result : {tuva::eNotReady, sOk}) {
        provider->result = result;
        bool required, option;
        EXPECT_TRUE(Failed(Get<IPasswordProtectionManager>()->IsPasswordProtectionEnabled()));
        EXPECT_TRUE(Failed(Permission(CurrentUser(u"User"))));
        EXPECT_TRUE(Failed(Get<tuva::IProductExtensions>()->GetRequestOptions(Reason::Exit, Mode::Default,
                                                                              required, option)));
    }
    // The real provider is back in place before TearDown stops the product.
    host().locator->Add(real);
}

// --- Tokens and reports

TEST_F(PasswordTest, DisablesProtectionWhenTheLoginIsMissing) {
    StartProtected();
    const auto manager = Get<IPasswordProtectionManager>();
    tuva::string16_t login;
    EXPECT_EQ(manager->GetLogin(login), sOk);
    EXPECT_EQ(login, u"anna");
    EXPECT_EQ(manager->IsPasswordProtectionEnabled(), sOk);
    // The password hash stays in the settings, but without a login protection counts as off.
    Change([](auto& protection) { protection.login.clear(); });
    EXPECT_EQ(manager->IsPasswordProtectionEnabled(), sFalse);
}

TEST_F(PasswordTest, ReportsWhoRequestedAccess) {
    struct Sink final : tuva::Implements<IAuthorizationEventSink> {
        result_t OnAuthorizationEvent(const AuthorizationEvent& event) override {
            return heard.emplace_back(event.login, event.result), sOk;
        }
        std::vector<std::pair<tuva::string16_t, result_t>> heard;
    };
    Start();
    const auto sink = tuva::Make<Sink>();
    ASSERT_EQ(Get<IAuthorizationEventSubscription>()->Subscribe(sink.get()), sOk);
    // Without a password, access is granted with sFalse, which means that none was needed.
    EXPECT_EQ(PermissionWithReport({}), sFalse);
    Run("password set anna secret");
    // The exact error isn't fixed here, only that it is a failure and that the sink hears the same
    // code.
    const result_t withoutToken = PermissionWithReport({});
    EXPECT_TRUE(Failed(withoutToken));
    // No card was inserted, so the check fails, but the event still names the login that the token
    // was created with.
    const Token card = Card(Block(u"0"));
    EXPECT_EQ(PermissionWithReport(card), eAccessDenied);
    EXPECT_EQ(sink->heard,
              (decltype(sink->heard){{u"", sFalse}, {u"", withoutToken}, {u"Bob", eAccessDenied}}));

    // A failed report doesn't change the result.
    machine.Fail("LookupAccountSidW", {.error = winapi::ERROR_NONE_MAPPED});
    // The user's name can't be looked up, so no event reaches the sink and the count stays at 3.
    EXPECT_EQ(PermissionWithReport(CurrentUser(u"User")), eAccessDenied);
    EXPECT_EQ(sink->heard.size(), 3u);

    Run("events on");
    // The reporter takes no result and announces access without a password. An empty token and the
    // card both appear with an empty login.
    for (const Token& token : {Token(), card, CurrentUser(u"User")})
        EXPECT_EQ(Get<IAuthenticationEventReporter>()->ReportTokenAccessEvent(token.get(), Reason::Exit),
                  sOk);
    EXPECT_EQ(Settle(),
              "Access: \"\" needs no password to exit the product.\n"
              "Access: \"\" needs no password to exit the product.\n"
              "Access: \"TESTPC\\User\" needs no password to exit the product.\n");
}

TEST_F(PasswordTest, CreatesTokensFromAnswersAndRejectsForeignTokens) {
    // Claims to be valid for any reason, so only a check of the token's origin can reject it.
    struct Foreign final : tuva::Implements<IAuthenticationToken> {
        result_t IsValid(Reason) override { return sOk; }
        result_t GetLogin(tuva::string16_t&) override { return sOk; }
        result_t GetTokenType(TokenType&) override { return sOk; }
    };
    StartProtected();
    EXPECT_EQ(Permission(tuva::Make<Foreign>()), tuva::eInvalidArgument);

    const auto manager = Get<IAuthenticationManager>();
    Token token;
    EXPECT_EQ(manager->CreatePasswordToken({}, token), tuva::eInvalidArgument);
    const tuva::any_struct_t answer(tuva::PasswordAnswer{u"anna", Block(u"secret")});
    ASSERT_EQ(manager->CreatePasswordToken(answer, token), sOk);
    EXPECT_TRUE(Failed(manager->CreateToken(u"other", {}, token)));  // `token` must be empty
    EXPECT_EQ(Permission(token), sOk);

    // Each row holds a token, its type number and its login. The card has an empty PIN block,
    // which shows that type and login can be read without valid credentials.
    for (const auto& [made, type, login] : {std::tuple(token, 0u, u"anna"),
                                            {CurrentUser(u"User"), 1u, u"TESTPC\\User"},
                                            {Card({}), 3u, u"Bob"}}) {
        TokenType toldType;
        tuva::string16_t toldLogin;
        EXPECT_EQ(made->GetTokenType(toldType), sOk);
        EXPECT_EQ(made->GetLogin(toldLogin), sOk);
        EXPECT_EQ(toldType, TokenType{type});
        EXPECT_EQ(toldLogin, login);
    }
}

// --- Host policy

TEST_F(PasswordTest, RequiresThePasswordInProtectedAreas) {
    Start();
    const auto policy = Get<tuva::IProductExtensions>();
    const auto needsPassword = [&](Reason reason) {
        // Starts as false, so a true result must come from the policy.
        bool required = false, option = true;
        EXPECT_EQ(policy->GetRequestOptions(reason, Mode::Default, required, option), sOk);
        return required;
    };
    const auto isApproved = [&](Reason reason, Mode mode, bool passwordRequired) {
        bool approved = false;
        EXPECT_EQ(policy->IsApprovedWithoutPrompt(reason, mode, passwordRequired, approved), sOk);
        return approved;
    };
    EXPECT_FALSE(needsPassword(Reason::Exit));
    Run("password set anna secret");
    // Runs past the named reasons on purpose: a number the product doesn't know must need the
    // password too.
    for (int reason = 0; reason < 70; ++reason) EXPECT_TRUE(needsPassword(Reason{reason})) << reason;
    Change([](auto& protection) { protection.protectedAreas &= ~kExitArea; });
    EXPECT_FALSE(needsPassword(Reason::Exit));

    // Approval without a prompt is expected for a plain exit that needs no password. Each case
    // below changes one condition and must be refused.
    EXPECT_TRUE(isApproved(Reason::Exit, Mode::Default, false));
    EXPECT_FALSE(isApproved(Reason::Exit, Mode::Default, true));
    EXPECT_FALSE(isApproved(Reason::Exit, Mode::AdminPassword, false));
    EXPECT_FALSE(isApproved(Reason::Uninstall, Mode::Default, false));
}

TEST_F(PasswordTest, EndsOnlyUnresponsivePromptHostsAtATimeout) {
    Start();
    const auto policy = Get<tuva::IProductExtensions>();
    auto& processes = machine.processes();
    const winapi::DWORD first = processes.Add({u"C:\\prompt.exe"}), last = processes.Add({u"C:\\prompt.exe"});
    EXPECT_EQ(policy->OnPromptHostStarted(first), sOk);
    // Makes the first host two minutes older than the last, so a timeout can tell them apart.
    Run("clock +2m");
    EXPECT_EQ(policy->OnPromptHostStarted(last), sOk);
    // The second timeout checks that the recently started host survives repeated calls.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(policy->OnPromptHostTimeout(), sOk);
    EXPECT_FALSE(processes.Find(first));
    EXPECT_TRUE(processes.Find(last));

    // The host ends by itself and would by now be old enough to be ended. A timeout that finds it
    // gone must still succeed.
    processes.End(last);
    Run("clock +2m");
    EXPECT_EQ(policy->OnPromptHostTimeout(), sOk);
}

TEST_F(PasswordTest, GeneratesPasswordsWithEveryKindOfCharacter) {
    Start();
    std::set<std::string> all;
    for (int i = 0; i < 50; ++i) {
        const std::string made = Run("password make 4");
        // Four characters and a line break make 5. With four kinds required, each password has
        // exactly one character of each kind.
        EXPECT_THAT(made, testing::AllOf(testing::SizeIs(5), testing::ContainsRegex("[a-z]"),
                                         testing::ContainsRegex("[A-Z]"), testing::ContainsRegex("[0-9]"),
                                         testing::ContainsRegex("[^a-zA-Z0-9\n]")));
        all.insert(made);
    }
    // At least 46 of 50 must differ, which leaves room for a few chance repeats among such short
    // passwords.
    EXPECT_GT(all.size(), 45u);
    EXPECT_THAT(Run("password make 12 digits lower"), testing::MatchesRegex("[a-z0-9]{12}\n"));
    // Too short to hold all four kinds, too long, and not a number.
    for (const char* bad : {"3", "1025", "long"})
        EXPECT_THAT(Run("password make " + std::string(bad)), testing::StartsWith("password: ")) << bad;
}

}  // namespace
}  // namespace host
