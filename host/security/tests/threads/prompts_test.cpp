// Tests prompts with the whole product.
#include <future>
#include <semaphore>

#include "bl/security/secure_desktop.h"
#include "host/process/access_point.h"
#include "host/process/installation.h"
#include "host/security/client.h"
#include "testing/product/launches.h"
#include "testing/product/product_test.h"
#include "tuva/windows/process.h"
#include "tuva/windows/sync.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/system.h"

namespace host {
namespace {

using namespace huxwend_common;
using testing::Not;
using testing::StartsWith;
using Reason = secure_desktop_request_reason;
using Mode = secure_desktop_request_mode;

// Besides naming the caller in `Request`, this is the path that the prompts are expected to start
// from, so replacing the program here replaces the prompt host.
constexpr char16_t kUi[] = u"C:\\Program Files\\Product\\qmxui.exe";
constexpr char kExitPrompt[] =
    "Prompt: To exit the product, enter the password (answer LOGIN PASSWORD, or refuse).\n";
constexpr char kProtected[] = "Password protection is on.\n";

// Starts the product and turns password protection on before each test. That first "password set"
// needs no approval and leaves none behind, so a test's first protected command still prompts.
struct PromptsTest : ProductTest {
    PromptsTest() {
        Start();
        EXPECT_EQ(Run("password set anna secret"), kProtected);
    }
    // Stops the product before checking, so that prompts and handles which the stop itself has to
    // end or close are covered too.
    void TearDown() override {
        Stop();
        EXPECT_EQ(RunningPromptHosts(), 0);
        EXPECT_THAT(machine.OpenHandles(), testing::IsEmpty());
    }

    // The list of launches still holds programs that have ended. Only those that `Find` still
    // knows by their id count as running.
    int RunningPromptHosts() {
        int running = 0;
        for (const winapi::Program& program : machine.processes().Launches())
            running += IsPromptHost(program.commandLine) && machine.processes().Find(program.id);
        return running;
    }
    // Moves the clock while it waits, because the service delays the result of a wrong password by five
    // seconds.
    bool GetInTime(std::future<bool> result) {
        // A millisecond of real waiting moves the machine's clock by one second, so a delay of
        // five seconds passes after about five rounds. How far the clock ends up depends on the
        // threads, so don't use this where a test counts exact seconds.
        while (result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
            machine.clock().Advance(std::chrono::seconds(1));
        return result.get();
    }
    // Requests approval for a program in this session, on a thread of the service.
    std::future<bool> Request(winapi::DWORD session, Reason reason, Mode mode = Mode::Default) {
        // A future from `std::async` blocks in its destructor until its thread ends. A test must
        // therefore have the request answered, refused or cancelled before it drops or replaces
        // the future.
        return std::async(std::launch::async, [=, this, locator = host().locator] {
            // For the length of this scope, the thread acts for a new process in `session`. That
            // is how a test asks from session 2 without a console there.
            const winapi::ScopedRpcCall call(machine.processes().Add({.path = kUi, .session = session}));
            return ConfirmSettingsOperation(*locator, reason, mode);
        });
    }
};

TEST_F(PromptsTest, RequiresThePasswordToExit) {
    // A refusal, a wrong password and a byte that isn't valid UTF-8 must all end in the same
    // message, with the prompt host gone.
    for (const char* reply : {"refuse", "answer anna wrong", "answer anna \xFF"}) {
        EXPECT_EQ(Run("exit"), kExitPrompt);
        EXPECT_EQ(RunningPromptHosts(), 1);
        // The reply runs on its own thread because it returns only after the delay, which this
        // thread has to let pass by moving the clock.
        EXPECT_FALSE(GetInTime(std::async(std::launch::async, [&] { return console().Run(reply); })));
        EXPECT_EQ(Settle(), "exit: this isn't allowed, or only with the right password\n");
        EXPECT_EQ(RunningPromptHosts(), 0);
    }
    // The traces name the login that was turned down, but must never contain the password, which
    // is checked at the end.
    EXPECT_THAT(Traces(), HasSubstr("\"anna\" may not exit the product"));
    Run("exit");
    EXPECT_EQ(Run("answer anna secret"), "");  // "exit" ends as soon as the service is asked to stop
    EXPECT_FALSE(console().prompts->HasCommand());
    EXPECT_THAT(Traces(), Not(HasSubstr("secret")));
}

TEST_F(PromptsTest, RemembersAnApprovalForFiveMinutes) {
    EXPECT_THAT(Run("password set anna secret"), StartsWith("Prompt: To change the password protection"));
    EXPECT_EQ(Run("answer anna secret"), kProtected);
    EXPECT_EQ(RunningPromptHosts(), 0);
    // The approval is given at 0 s. At 299 s the command still runs without a prompt, and at 300 s
    // it prompts again, so using an approval doesn't extend it.
    Run("clock +299s");
    EXPECT_EQ(Run("password set anna secret"), kProtected);
    Run("clock +1s");
    EXPECT_THAT(Run("password set anna secret"), StartsWith("Prompt"));
}

TEST_F(PromptsTest, RequiresThePasswordToDisableOrStopTasks) {
    const std::pair<const char*, const char*> changes[] = {
        {"task Updater off", "Prompt: To change settings"},
        {"task Protection off", "Prompt: To turn protection off"},
        {"task Protection stop", "Prompt: To stop a task"},
    };
    // A refused change must leave this list exactly as it was.
    const std::string before = Run("tasks");
    for (const auto& [change, prompt] : changes) {
        EXPECT_THAT(Run(change), StartsWith(prompt));
        EXPECT_EQ(Run("refuse"), "task: this isn't allowed, or only with the right password\n");
        EXPECT_EQ(Run("tasks"), before);
    }
    for (const auto& [change, prompt] : changes) {
        const std::string known = Run("tasks");
        EXPECT_THAT(Run(change), StartsWith(prompt));
        EXPECT_EQ(Run("answer anna secret"), "");
        // Compares pointers, which works because `change` refers to an element of the same array.
        // The stop is left out since the row before it has already turned that task off, so the
        // list need not change.
        if (change != changes[2].first) EXPECT_NE(Run("tasks"), known);
        // Lets the approval lapse. Otherwise the next change would go through without the prompt
        // that the loop expects.
        Run("clock +5m");
    }
}

TEST_F(PromptsTest, ProtectsSettingsWhenTheUserInterfaceIsOff) {
    // Accepted first, so that revoking them below has something to change.
    Run("agreements accept Zeph");
    Run("agreements accept Marketing");
    Run("ui off");
    // Pairs a change with the command that shows its setting. The rows run one after another in
    // the same product, so a row starts from what the earlier ones left.
    const std::pair<const char*, const char*> changes[] = {
        {"notifications off", "notifications"},
        {"notifications hide 0x40000", "notifications"},
        {"proxy gate.example:8080", "proxy"},
        {"agreements revoke Zeph", "agreements"},
        {"agreements revoke Marketing", "agreements"},
        {"set killSwitchEnabled true", "set"},
        {"newversion off", "newversion"},
        {"eula revoke", "eula"},
        {"agreements revoke Eula", "agreements"},
    };
    for (const auto& [change, look] : changes) {
        const std::string before = Run(look);
        EXPECT_THAT(Run(change), StartsWith("Prompt: To change settings")) << change;
        // `console().Run` returns false for a refused change and true for an approved one.
        EXPECT_FALSE(console().Run("refuse"));
        Settle();
        EXPECT_EQ(Run(look), before);
        Run(change);
        EXPECT_TRUE(console().Run("answer anna secret"));
        // Ends the approval before the next row, whose first attempt has to prompt.
        Run("clock +5m");
        EXPECT_NE(Run(look), before);
    }
}

TEST_F(PromptsTest, AcceptsCommandsWhileAPromptIsOpen) {
    // This question stays open beneath the exit prompt. "answer" and "refuse" go to the exit
    // prompt first, and the last line of the test reaches this one.
    Run("ask why");
    Run("exit");
    for (int minute = 0; minute < 5; ++minute) EXPECT_EQ(Run("clock +1m"), "");
    EXPECT_THAT(Run("status"), Not(testing::ContainsRegex("UI:.*UI:")));
    // A second protected command is turned away at once instead of queueing a prompt of its own.
    EXPECT_EQ(Run("password off"), "password: a prompt is open; use \"answer\" or \"refuse\" first\n");
    EXPECT_EQ(Run("answer because"), "answer: this prompt expects: answer LOGIN PASSWORD\n");
    EXPECT_EQ(Run("refuse"), "exit: this isn't allowed, or only with the right password\n");
    EXPECT_THAT(Run("answer because"), HasSubstr("\"because\""));
}

TEST_F(PromptsTest, KeepsPromptsResponsiveWhileAProgramGuessesPasswords) {
    // Tries a password from a program instead of the console. `password` is captured by value
    // because the parameter is gone by the time the thread may read it.
    const auto guess = [&](const char* password) {
        return std::async(std::launch::async, [&, password] {
            tuva::result_t answer{};
            CallAsProgram("qmx.com", [&] {
                const auto login = ReadLogin(host(), std::vector<std::string>{"anna", password});
                AccessPoint::Shell shell;
                tuva::Check(AccessPoint(host()).OpenShell(&login, shell));
                answer = shell.token->IsValid(Reason::ChangeSettings);
            });
            return answer;
        });
    };
    const auto fail = [&] {  // returns when the wrong password is being checked
        // The count is taken before the guess starts, so the loop can't miss its call to
        // `LogonUserW`.
        const int before = machine.Calls("LogonUserW");
        auto wrong = guess("wrong");
        while (machine.Calls("LogonUserW") == before) std::this_thread::yield();
        return wrong;
    };
    // `wrong` is initialized first, so the right guess arrives while the wrong one is already
    // being checked, and has to wait behind its delay.
    auto wrong = fail(), right = guess("secret");
    // The console's password is accepted although the clock hasn't been moved and both guesses are
    // still held back, as the two timeouts below show.
    EXPECT_THAT(Run("password set anna secret"), StartsWith("Prompt: "));
    EXPECT_EQ(Run("answer anna secret"), kProtected);
    EXPECT_EQ(wrong.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    EXPECT_EQ(right.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    machine.clock().Advance(std::chrono::seconds(5));
    EXPECT_EQ(wrong.get(), tuva::eAccessDenied);
    EXPECT_EQ(right.get(), tuva::sOk);

    // A guess that is still held back when the product stops must get its refusal and not keep the
    // stop waiting.
    wrong = fail();
    EXPECT_THAT(Run("stop"), HasSubstr("left nothing behind"));
    EXPECT_EQ(wrong.get(), tuva::eAccessDenied);
}

TEST_F(PromptsTest, RefusesAnOpenPromptAtTheStop) {
    Run("password off");
    // The open command gets its refusal before the stop is reported.
    EXPECT_EQ(Run("stop"),
              "password: this isn't allowed, or only with the right password\n"
              "The product has stopped and left nothing behind.\n");
    Restart();
    // The password still works after the restart, so the refused "password off" changed nothing.
    EXPECT_EQ(Run("password check anna secret"), "Access granted.\n");
}

TEST_F(PromptsTest, RejectsProtectedCommandsAfterAFailedStart) {
    Stop();
    // A lone brace isn't complete JSON, which makes the start fail.
    machine.files().Write(PathIn(kDataFolder, u"vpn.json"), "{");
    EXPECT_THROW(Start(), std::runtime_error);
    EXPECT_EQ(Run("eula revoke"), "eula: the product isn't running\n");
}

TEST_F(PromptsTest, RejectsTheRequestWhenThePromptHostCrashes) {
    Run("exit");
    // "exit" has just opened its prompt, so the last launch is the prompt host. Ending it must
    // fail this request but leave the next "exit" able to prompt.
    machine.processes().End(LastLaunchForUser(machine).id, 1);
    EXPECT_EQ(Await("exit"), "exit: Unexpected\n");
    EXPECT_EQ(Run("clock +1s") + Run("exit"), kExitPrompt);
}

TEST_F(PromptsTest, SeparatesPromptsAndApprovalsBySession) {
    machine.accounts().LogOn(u"Guest", 2);
    auto guest = Request(2, Reason::ChangeSettings);
    Await("Prompt in session 2: To change settings");
    EXPECT_EQ(LastLaunchForUser(machine).session, 2u);
    // Session 1 gets and answers its own prompt while the one in session 2 stays open. That
    // approval doesn't carry over: the guest's request fails at the logoff.
    EXPECT_THAT(Run("password set anna secret"), StartsWith("Prompt: "));
    EXPECT_EQ(Run("answer anna secret"), kProtected);
    machine.accounts().LogOff(2);
    EXPECT_FALSE(guest.get());

    // The second round has to prompt again, which shows that a logoff also ends the approval of
    // its session.
    for (int logon = 0; logon < 2; ++logon) {
        machine.accounts().LogOn(u"Guest", 2);
        guest = Request(2, Reason::ChangeSettings);
        Await("Prompt in session 2");
        Run("answer anna secret");
        EXPECT_TRUE(guest.get());
        // Passes without a prompt, although the reason differs: the approval just given covers the
        // session, not one kind of operation.
        EXPECT_TRUE(Request(2, Reason::Exit).get());
        machine.accounts().LogOff(2);
    }
}

TEST_F(PromptsTest, PromptsAgainForARequestThatHadToWait) {
    auto first = Request(1, Reason::Uninstall), second = Request(1, Reason::Uninstall);
    for (const char* reply : {"refuse", "answer anna secret"}) {
        Await("Prompt: To remove the product");
        console().Run(reply);
    }
    // Either thread may get the first prompt, so the test can't say which request was refused,
    // just that exactly one was. The waiting request must not inherit the refusal.
    EXPECT_NE(first.get(), second.get());
}

TEST_F(PromptsTest, AsksForAConfirmationOrAnAdministratorsPassword) {
    Run("password off");
    Run("answer anna secret");
    Run("user eve two admin");
    Run("user bob one");
    machine.accounts().LogOn(u"bob", 2);
    // Bob's password is right but he is no administrator, Eve is one but the first password is
    // wrong, and the last reply meets both conditions.
    for (const auto& [reply, approved] :
         {std::pair("answer bob one", false), {"answer eve one", false}, {"answer eve two", true}}) {
        auto request = Request(2, Reason::SendErrorReport, Mode::AdminPassword);
        Await("Windows administrator");
        Run(reply);
        EXPECT_EQ(GetInTime(std::move(request)), approved) << reply;
    }
    // With password protection off, the default mode asks for a plain confirmation, without a
    // login.
    auto request = Request(1, Reason::Uninstall);
    Await("To remove the product, confirm it (answer, or refuse).");
    Run("answer");
    EXPECT_TRUE(request.get());
}

TEST_F(PromptsTest, RunsThePromptHostAsTheUserInSafeMode) {
    // The first round expects the prompt host to run as the local system account. The second runs
    // in safe mode, set at the end of the first, and expects the session's user.
    for (const std::string& user : {std::string("S-1-5-18"), machine.accounts().Find(u"User")->sid}) {
        EXPECT_THAT(Run("password set anna secret"), StartsWith("Prompt"));
        const winapi::Program started = LastLaunchForUser(machine);
        EXPECT_EQ(std::tuple(started.path, started.user, started.session), std::tuple(kUi, user, 1u));
        EXPECT_EQ(Run("answer anna secret"), kProtected);
        Run("clock +5m");
        machine.facts()->metrics[winapi::SM_CLEANBOOT] = 1;
    }
}

TEST_F(PromptsTest, FailsOnlyTheRequestOfAnUnregisteredPromptHost) {
    Run("exit");
    std::counting_semaphore<> runs{0};
    machine.processes().AddProgram(kUi, [&](const winapi::Program&) {
        runs.release();
        // The program waits for its own end, so it stays alive without ever registering, until
        // something ends it.
        return winapi::WaitForSingleObject(winapi::GetCurrentProcess(), winapi::INFINITE);
    });
    machine.accounts().LogOn(u"Guest", 2);
    auto guest = Request(2, Reason::Exit);
    runs.acquire();
    Run("clock +1m");
    Run("clock +1m");
    EXPECT_FALSE(guest.get());
    // What is left is the exit prompt of session 1, opened before the program was replaced. It
    // must outlive the guest's failed request and still take a refusal.
    EXPECT_EQ(RunningPromptHosts(), 1);
    EXPECT_EQ(Run("refuse"), "exit: this isn't allowed, or only with the right password\n");

    guest = Request(2, Reason::Exit);
    runs.acquire();
    // Here a logoff ends the request and its prompt host, without waiting for the time to run out.
    machine.accounts().LogOff(2);
    EXPECT_FALSE(guest.get());
    EXPECT_EQ(RunningPromptHosts(), 0);
}

}  // namespace
}  // namespace host
