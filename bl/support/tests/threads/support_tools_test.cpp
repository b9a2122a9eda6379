/*
 * Runs the support tools logic on a simulated Windows machine whose clock, processes, files,
 * registry and accounts the tests control. A session needs a fixed order: a troubleshooter process
 * appears, asks for its startup info in its own name, and then starts the session; Begin does all
 * three. Call makes a request look like an RPC call from a given process. Outcomes are read from
 * stored settings, trace channels, files and launched programs. A waiter thread notices exits and
 * timeouts, so tests settle before they check the effects of ending a process.
 */
#include "bl/support/support_tools.h"

#include <future>

#include "bl/core/lifecycle.h"
#include "bl/error_reports/error_reports.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/url_template.h"
#include "fakes.h"
#include "host/framework/service_manager.h"
#include "testing/logic_test.h"
#include "tuva/host/traffic_dumper.h"
#include "tuva/windows/sync.h"
#include "tuva/windows/token.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/command_interpreter.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/process_id.h"

namespace bl::support {

extern const product_platform::LogicRegistryRecord kSupportToolsInfoCollector;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using namespace support_tools;
using enum TroubleshooterState;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using tuva::result_t;
using tuva::sOk;
using Tools = ISupportToolsInfoCollector;

const std::u16string kProgram = u"C:\\My Product\\troubleshoot.exe";
const std::u16string kProductKey = u"Software\\NorvaneLab\\QMX21.26";
const std::u16string kEnvironmentKey = u"HKLM\\" + kProductKey + u"\\environment";

// Resolves two names and reports all others as not found, so the help parameters the logic
// collects come down to exactly two pairs.
struct FakeResolver final : tuva::Implements<IParamResolver> {
    result_t ResolveParameter(std::u16string_view name, tuva::string16_t& value) override {
        value = u"x";
        return name == u"Localization" || name == u"OsVersion" ? sOk : tuva::eNotFound;
    }
    result_t ResolveUrlParameter(std::u16string_view, tuva::string16_t&) override {
        return tuva::eUnexpected;
    }
};

// The logic requires this interface, but never calls it.
struct IOnlyRequired : tuva::IObject {
    // Borrows the id of the real interface so that a lookup by id finds the fake. The real methods
    // don't exist here, so calling one through the real interface would be undefined.
    static constexpr tuva::InterfaceId kIid = error_reporting::IErrorReports::kIid;
};
struct FakeErrorReports final : tuva::Implements<IOnlyRequired> {};

struct States final : tuva::Implements<ISupportToolsInfoCollectorEvents> {
    result_t OnTroubleshooterStateChanged(TroubleshooterState state) override {
        return heard.push_back(state), sOk;
    }
    std::vector<TroubleshooterState> heard;
};

// Sets up the product in C:\My Product, its traces in C:\Logs, Ann logged on in session 2 and a
// user interface process in session 1. troubleshoot.dll is left out on purpose: the test of the
// initial screen relies on its absence.
struct SupportToolsTest : vesp::LogicTest {
    SupportToolsTest() {
        Put<IOnlyRequired>(tuva::Make<FakeErrorReports>());
        Put<IParamResolver>(tuva::Make<FakeResolver>());
        Put<tuva::ITraceControl>(channels);
        Put<pp::IUiSessionsProvider>(uis);
        PutEvents<IUiSessionEvents>();
        Register(kSupportToolsInfoCollector);
        SetProduct(u"vesp");
        environment->Set(u"ProductRoot", u"C:\\My Product");
        environment->Set(u"TraceRoot", u"C:\\Logs");
        environment->Set(u"Data", u"C:\\Data");
        environment->Set(u"Localization", u"de-DE");
        files.MakeFolder(u"C:\\Logs");
        files.Write(kProgram, winapi::MakeImageFile({}));
        machine.accounts().AddUser(u"Ann");
        machine.accounts().LogOn(u"Ann", 2);
    }
    // Stops here and not in the base destructor, because channels, uis and settings are destroyed
    // before the base and the logic may still use them.
    ~SupportToolsTest() override { Stop(); }

    // Waits for the waiter thread first, since what it has noticed may give the base more to wait
    // for. The 30 seconds are real time, not time of the simulated clock.
    void Settle() override {
        EXPECT_TRUE(machine.clock().AwaitIdle(kWaiterThread, std::chrono::steady_clock::now() + 30s));
        LogicTest::Settle();
    }
    // Keeps the two places that hold the product type, the environment and the registry, in
    // agreement.
    void SetProduct(std::u16string_view type) {
        environment->Set(u"ProductType", type);
        machine.registry().SetText(kEnvironmentKey, u"ProductType", type);
    }

    // Adds a process without going through the launch API, so processes.Launches() can be used to
    // check what the logic itself starts.
    winapi::DWORD Launch(winapi::DWORD session = 1) {
        return processes.Add({.path = kProgram, .session = session});
    }
    // Fetches the interface before the simulated RPC call begins, so only the operation runs in
    // the caller's name. Arguments are passed on as lvalues, which lets an output such as info in
    // Query reach the caller's own object.
    template <class Operation, class... Arguments>
    result_t Call(winapi::DWORD caller, Operation operation, Arguments&&... arguments) {
        const auto tools = Get<Tools>();
        const winapi::ScopedRpcCall call(caller);
        return std::invoke(operation, *tools, arguments...);
    }
    // The process asks about itself, which registers it as a troubleshooter; StartSession fails
    // with eInvalidState if no troubleshooter has done so.
    TroubleshooterStartupInfo Query(winapi::DWORD process) {
        TroubleshooterStartupInfo info;
        EXPECT_EQ(Call(process, &Tools::QueryStartupInfo, process, info), sOk);
        Settle();
        return info;
    }
    winapi::DWORD Begin(const SessionConfig& config = {}) {
        const auto process = Launch();
        Query(process);
        EXPECT_EQ(Call(process, &Tools::StartSession, config), sOk);
        Settle();
        return process;
    }
    void End(winapi::DWORD process, winapi::DWORD code) {
        processes.End(process, code);
        Settle();
    }
    void Connect(std::uint32_t session) {
        Fire(&IUiSessionEvents::OnUiConnected, UiSessionInfo{.guiId = MakeUiSessionId(session, 8)});
        Settle();
    }
    // A missing value reads as 0, so an expected 0 doesn't tell "stored as 0" from "not stored".
    std::uint32_t Value(const char* name) { return Stored<std::uint32_t>("SupportTools", name).value_or(0); }
    // Opens the event by name, as another process would, and polls it with a zero wait, so it
    // returns at once if the event isn't signaled.
    bool TimedOut() {
        const tuva::windows::WaitableHandle event(winapi::OpenEventW(
            winapi::SYNCHRONIZE, winapi::FALSE, u"Global\\vesp_VXTroubleshootTimeoutEvent"));
        EXPECT_TRUE(event);
        return event.Wait(0) == sOk;
    }
    // Takes the link first and the target second, the reverse of create_directory_symlink.
    void PutLink(std::u16string_view link, std::u16string_view target) {
        std::filesystem::create_directory_symlink(files.NativePath(target), files.NativePath(link));
    }

    host::PersistentStorages settings{u"C:\\Settings", tracer};
    winapi::Files& files = machine.files();
    winapi::Processes& processes = machine.processes();
    const tuva::InterfacePtr<FakeTraceControl> channels = tuva::Make<FakeTraceControl>();
    const tuva::InterfacePtr<FakeUiSessions> uis = tuva::Make<FakeUiSessions>();
    const winapi::DWORD ui = processes.Add({.path = u"C:\\ui.exe", .session = 1});
};

// Removes the obstacles one by one: first troubleshoot.dll is missing, then there is no RPC
// caller, then a troubleshooter is already running. Only after that does the launch succeed,
// through cmd.exe, as the calling user and in that user's session.
TEST_F(SupportToolsTest, ShowsTheInitialScreenAsTheCallingUser) {
    winapi::InstallCommandInterpreter();
    std::promise<winapi::Program> started;
    processes.AddProgram(kProgram,
                         [&](const winapi::Program& program) { return started.set_value(program), 0; });
    EXPECT_EQ(Call(ui, &Tools::ShowInitialScreen), tuva::eNotFound);
    files.Write(u"C:\\My Product\\troubleshoot.dll", "");
    EXPECT_TRUE(Failed(Get<Tools>()->ShowInitialScreen()))
        << "the troubleshooter must not run as the service";

    const auto running = Launch();
    EXPECT_EQ(Call(ui, &Tools::ShowInitialScreen), tuva::eAlreadyExists);
    End(running, 0);
    // ASSERT, because after a failed launch nobody would fulfill the promise and the get() below
    // would wait forever.
    ASSERT_EQ(Call(ui, &Tools::ShowInitialScreen), sOk);
    // The first launch is the shell; the troubleshooter is started by the shell and reports itself
    // through the promise, possibly on another thread.
    const winapi::Program program = started.get_future().get(), shell = processes.Launches().front();
    EXPECT_EQ(shell.path, u"C:\\Windows\\System32\\cmd.exe");
    EXPECT_EQ(shell.commandLine, u"/c \"" + kProgram + u"\" --launched-from-product-ui true");
    EXPECT_EQ(shell.flags, 0x08000400u);
    EXPECT_EQ(shell.desktop, u"winsta0\\default");
    EXPECT_EQ(program.user, machine.accounts().Find(u"User")->sid);
    EXPECT_EQ(program.session, 1u);

    // Checks the simulated API rather than the logic: a null handle gives process id 0 and last
    // error 6.
    EXPECT_EQ(winapi::GetProcessId(winapi::HANDLE{}), 0u);
    EXPECT_EQ(winapi::GetLastError(), 6u);
}

TEST_F(SupportToolsTest, RequiresATroubleshooterAndDiskSpaceForASession) {
    const auto states = tuva::Make<States>();
    tuva::Check(Get<ISupportToolsInfoCollectorEventsSubscription>()->Subscribe(states.get()));
    EXPECT_THAT(machine.SecurityOf(u"Global\\vesp_VXTroubleshootTimeoutEvent").entries,
                ElementsAre(testing::FieldsAre(true, testing::_, 0x00100002u, winapi::kEveryone)));
    const SessionConfig config{.recordingEnabled = false, .lowLevelTracesEnabled = true};
    EXPECT_EQ(Call(ui, &Tools::StartSession, config), tuva::eInvalidState);

    const auto process = Launch();
    EXPECT_THAT(Query(process).helpParameters,
                ElementsAre(Pair(u"Localization", u"x"), Pair(u"OsVersion", u"x")));
    // The limit is 2 GiB of free space, inclusive: 0x7FFFFFFF is one byte short and refused,
    // 0x80000000 is accepted.
    files.SetDiskSpace(u'C', 0x100000000, 0x7FFFFFFF);
    EXPECT_EQ(Code(Call(process, &Tools::StartSession, config)), 0x80000041);
    files.SetDiskSpace(u'C', 0x100000000, 0x80000000);
    EXPECT_EQ(Call(process, &Tools::StartSession, config), sOk);
    EXPECT_EQ(Call(process, &Tools::StartSession, SessionConfig()), tuva::eAlreadyExists);
    // This config stores status 2 and traces channel 1 at level 800; with the default config,
    // other tests see status 1 and level 700.
    EXPECT_EQ(Value("Status"), 2u);
    EXPECT_THAT(channels->On(), ElementsAre(Pair(1, 800)));

    // A second troubleshooter is told about the first, and its exit must not end the first one's
    // session, so the StopSession below still succeeds.
    const auto second = Launch();
    EXPECT_EQ(Query(second).otherInstances, OtherInstancesState::AnotherInstanceRunning);
    End(second, 1);
    files.Write(u"C:\\Logs\\a.log", "");
    EXPECT_EQ(Call(process, &Tools::StopSession), sOk);
    // StopSession has already ended the session and keeps the traces. With no session left, the
    // clearing variant finds nothing to stop and must not delete a.log either.
    EXPECT_EQ(Call(process, &Tools::StopSessionAndClearTraces), tuva::eNotFound);
    EXPECT_TRUE(files.Exists(u"C:\\Logs\\a.log"));
    EXPECT_THAT(channels->On(), IsEmpty());
    End(process, 0);
    // One entry per change: the first query, the session's start, its stop and the first
    // troubleshooter's exit. The second troubleshooter adds none, as the overall state stays the
    // same.
    EXPECT_THAT(states->heard, ElementsAre(TroubleshooterRunning, SessionInProgress, TroubleshooterRunning,
                                           TroubleshooterNotRunning));
}

TEST_F(SupportToolsTest, RemovesOnlyTheSessionsFilesAtItsEnd) {
    files.Write(u"C:\\Logs\\old.log", "");
    // Puts old.log clearly before the session's start, since file times decide what belongs to the
    // session.
    Advance(500ms);
    const auto process = Begin();
    const auto going = {u"a.log", u"a.etl",        u"a.dmp",      u"a.stat",
                        u"a.asf", u"zorl_report1", u"sys-info.x", u"new\\a.log"};
    // B.LOG stays because the match is case-sensitive. The folder mixed stays because of its
    // a.txt, while new disappears once its only file is deleted.
    const auto staying = {u"a.txt", u"B.LOG", u"mixed\\a.txt"};
    const std::u16string logs = u"C:\\Logs\\";
    for (const auto& names : {going, staying})
        for (const auto* name : names) files.Write(logs + name, "");
    files.Write(u"C:\\Outside\\a.log", "");
    // The target holds an a.log that would match by name and time, so it survives only if clearing
    // doesn't follow links.
    PutLink(u"C:\\Logs\\link", u"C:\\Outside");
    bool asService = false;
    // RevertToSelfScope().caller() is empty if no caller is being impersonated at that moment, so
    // true means that the file is deleted under the service's own account.
    machine.Before("NtSetInformationFile", [&] { asService = !tuva::windows::RevertToSelfScope().caller(); });

    EXPECT_EQ(Call(process, &Tools::StopSessionAndClearTraces), sOk);
    EXPECT_TRUE(asService);
    for (const auto* name : going) EXPECT_FALSE(files.Exists(logs + name));
    for (const auto* name : staying) EXPECT_TRUE(files.Exists(logs + name));
    EXPECT_FALSE(files.Exists(u"C:\\Logs\\new"));
    EXPECT_TRUE(files.Exists(u"C:\\Logs\\old.log"));
    EXPECT_TRUE(files.Exists(u"C:\\Outside\\a.log"));
}

TEST_F(SupportToolsTest, ClearsNothingIfTheTraceFolderIsUnknownOrClearingIsDisabled) {
    auto process = Begin();
    // The folder becomes unknown in the middle of the session. The a.log in System32 has a name
    // that clearing would match, so it shows that no other folder is cleared instead.
    environment->Set(u"TraceRoot", u"");
    files.Write(u"C:\\Windows\\System32\\a.log", "");
    End(process, 0);
    EXPECT_TRUE(files.Exists(u"C:\\Windows\\System32\\a.log"));
    EXPECT_THAT(Traces(), HasSubstr("screen records has failed"));

    environment->Set(u"TraceRoot", u"C:\\Logs");
    environment->Set(u"SupportToolsDisableClearingTraces", u"1");
    process = Begin();
    files.Write(u"C:\\Logs\\a.log", "");
    End(process, 0);
    EXPECT_EQ(Value("Status"), 0u);
    EXPECT_TRUE(files.Exists(u"C:\\Logs\\a.log"));
    // With clearing disabled, channel 1 stays on as well, although the session itself is over and
    // its status is back to 0.
    EXPECT_THAT(channels->On(), ElementsAre(Pair(1, 700)));
}

TEST_F(SupportToolsTest, TracesDriversTrafficAndProtectedMessagesInOtherProducts) {
    SetProduct(u"hux");
    tuva::InterfacePtr<tuva::IPersistentStorage> storage;
    tuva::Check(settings.Open(tuva::ClassId{1}, storage));
    const auto services =
        tuva::Make<host::ServiceManager>(storage, tuva::Get<tuva::ISerializerFactory>(*locator));
    services->Define(
        {u"TrafficDumper", tuva::kTrafficDumper, tuva::any_struct_t(tuva::TrafficDumperSettings())});
    Put<tuva::IServiceManager>(services);
    const auto dumps = [&] {
        tuva::TrafficDumperSettings dumper;
        tuva::Check(GetServiceSettings(*locator, u"TrafficDumper", dumper));
        return dumper.enabled;
    };
    const std::u16string traffic = u"C:\\Data\\Traffic";
    // Traffic from before the session. The session's end removes only new; old goes with the
    // explicit ClearNetworkTraces, which is refused with eNotReady while a session runs.
    files.Write(traffic + u"\\old", "");
    Advance(1s);

    auto process = Begin({.errorScenario = 1});
    EXPECT_THAT(channels->On(), ElementsAre(Pair(1, 700), Pair(3, 700)));
    EXPECT_TRUE(dumps());
    EXPECT_EQ(Call(process, &Tools::ClearNetworkTraces), tuva::eNotReady);
    files.Write(traffic + u"\\new", "");
    End(process, 0);
    EXPECT_FALSE(dumps());
    EXPECT_THAT(channels->On(), IsEmpty());
    EXPECT_FALSE(files.Exists(traffic + u"\\new"));
    EXPECT_TRUE(files.Exists(traffic + u"\\old"));
    EXPECT_EQ(Call(ui, &Tools::ClearNetworkTraces), sOk);
    EXPECT_FALSE(files.Exists(traffic + u"\\old"));

    bool asService = false;
    machine.Before("RegSetValueExW", [&] { asService = !tuva::windows::RevertToSelfScope().caller(); });
    process = Begin({.errorScenario = 2});
    EXPECT_TRUE(asService);
    EXPECT_EQ(machine.registry().GetNumber(kEnvironmentKey, u"TracingFilterMask"), 1u);
    // Swaps the traffic folder for a link; remove() works here because both files in it are
    // already gone. The outside file was written during the session, so only the refusal to follow
    // the link keeps it.
    std::filesystem::remove(files.NativePath(traffic));
    files.Write(u"C:\\Outside\\new", "");
    PutLink(traffic, u"C:\\Outside");
    End(process, 0);
    EXPECT_EQ(machine.registry().GetNumber(kEnvironmentKey, u"TracingFilterMask"), 0u);
    EXPECT_EQ(Call(ui, &Tools::ClearNetworkTraces), tuva::sFalse);
    EXPECT_TRUE(files.Exists(u"C:\\Outside\\new"));
}

TEST_F(SupportToolsTest, ResumesTheUsersSessionWithTheRemainingTime) {
    const auto process = Begin({.useGdiForRecording = true});
    Advance(30'000s);
    Connect(1);
    Advance(10'000s);
    // Exit code 4 leaves the session pending, where code 0 would end it. The 30,000 and 10,000
    // seconds add up to the stored 40,000; the connection in between doesn't restart the count.
    End(process, 4);
    EXPECT_EQ(Value("SecondsSinceStart"), 40'000u);
    Restart();
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    // Session 2 belongs to Ann, who didn't start the recording, so nothing is launched for her.
    // Her own troubleshooter learns of the pending session, and its exit with code 0 doesn't end
    // that session.
    Connect(2);
    EXPECT_THAT(processes.Launches(), IsEmpty());
    const auto ofAnn = Launch(2);
    EXPECT_EQ(Query(ofAnn).otherInstances, OtherInstancesState::PendingSessionOfAnotherUser);
    End(ofAnn, 0);

    // The user connects before the logic exists, prefers the dark theme, and needs elevation.
    const std::string sid = machine.accounts().Find(u"User")->sid;
    machine.registry().SetText(
        u"HKU\\" + std::u16string(sid.begin(), sid.end()) + u"\\" + kProductKey + u"\\ThemeSettings",
        u"CurrentTheme", u"Dark");
    files.Write(kProgram, winapi::MakeImageFile({.values = {{"elevation", "required"}}}));
    uis->connected = {{.guiId = MakeUiSessionId(1, ui)}};
    Restart();
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Settle();
    // ASSERT, because front() of an empty list is undefined.
    ASSERT_EQ(processes.Launches().size(), 1u);
    const winapi::Program resumed = processes.Launches().front();
    EXPECT_EQ(resumed.commandLine,
              u"\"" + kProgram +
                  u"\" --record-screen-enabled true --product-type \"vesp\" --use-gdi true"
                  u" --run-syx false --loc \"de-DE\" --dark");
    EXPECT_EQ(resumed.flags, 0x400u);
    EXPECT_EQ(resumed.user, sid);
    EXPECT_THAT(Traces(), HasSubstr("Trying to launch troubleshoot with elevation"));

    // Twelve hours are 43,200 seconds, of which 40,000 are used up, so 3,200 remain: no timeout
    // after 3,199, and one a second later.
    Advance(3199s);
    EXPECT_FALSE(TimedOut());
    Advance(1s);
    EXPECT_TRUE(TimedOut());
    // The timeout signals the event but doesn't end the session, which is still stored after a
    // restart.
    Restart();
    EXPECT_EQ(Value("Status"), 1u);
    EXPECT_EQ(Value("SecondsSinceStart"), 43'200u);
}

TEST_F(SupportToolsTest, AllowsTwelveHoursForEachSession) {
    // A leftover value beyond the limit of 43,200 seconds; a new session has to count from zero
    // all the same.
    Store("SupportTools", "SecondsSinceStart", std::uint32_t{50'000});
    const auto process = Launch();
    Query(process);  // settles only if the waiter doesn't spin on its timeout of 0
    for (int session = 0; session < 2; ++session) {
        // Time that passes before StartSession must not count towards the twelve hours. The second
        // round also shows that the event signaled in the first doesn't carry over.
        Advance(1h);
        EXPECT_EQ(Call(process, &Tools::StartSession, SessionConfig()), sOk);
        Settle();
        Advance(12h - 1s);
        EXPECT_FALSE(TimedOut());
        Advance(1s);
        EXPECT_TRUE(TimedOut());
        EXPECT_EQ(Call(process, &Tools::StopSession), sOk);
    }
}

TEST_F(SupportToolsTest, KeepsTheNewSessionWhenAnOldTroubleshooterExits) {
    // Blocks the first notification until free is set, which holds up the handling of later
    // events. Afterwards call_once returns at once.
    struct BusyListener final : tuva::Implements<ISupportToolsInfoCollectorEvents> {
        result_t OnTroubleshooterStateChanged(TroubleshooterState) override {
            return std::call_once(once, [&] { free.get_future().wait(); }), sOk;
        }
        std::once_flag once;
        std::promise<void> free;
    };
    const auto listener = tuva::Make<BusyListener>();
    tuva::Check(Get<ISupportToolsInfoCollectorEventsSubscription>()->Subscribe(listener.get()));
    TroubleshooterStartupInfo info;
    const auto first = Launch();
    // Uses Call and not Query, because Query settles and would wait for the blocked listener. For
    // the same reason, only the waiter thread is awaited below.
    EXPECT_EQ(Call(first, &Tools::QueryStartupInfo, first, info), sOk);
    processes.End(first, 0);
    EXPECT_TRUE(machine.clock().AwaitIdle(kWaiterThread, std::chrono::steady_clock::now() + 30s));
    const auto second = Launch();
    EXPECT_EQ(Call(second, &Tools::QueryStartupInfo, second, info), sOk);
    EXPECT_EQ(Call(second, &Tools::StartSession, SessionConfig()), sOk);
    // Only now can the first process's exit be handled, when the second already has its session.
    // The late exit must not end that session, so the status stays 1.
    listener->free.set_value();
    Settle();
    EXPECT_EQ(Value("Status"), 1u);
    End(second, 0);
    EXPECT_EQ(Value("Status"), 0u);
}

TEST_F(SupportToolsTest, DelaysTheTimeoutIfTheClockWasSetBack) {
    for (const std::uint32_t forced : {0, 1}) {
        Restart();
        Store("SupportTools", "ForceTimeout", forced);
        const auto process = Begin();
        // Set back by 100 days, the clock leaves 8,683,200,000 ms to wait, more than 32 bits hold.
        // The wait is therefore cut to 4294967294 ms, one below INFINITE, and then continued.
        // After twelve hours the end is still 100 days off, so only ForceTimeout brings the
        // timeout.
        machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(24h * 100).count());
        Advance(12h);
        EXPECT_EQ(TimedOut(), forced != 0);
        End(process, 0);
    }
    EXPECT_THAT(Traces(), HasSubstr("Continue waiting for next 4294967294 milliseconds"));
}

TEST_F(SupportToolsTest, WatchesAgainAfterAFailedWait) {
    const auto process = Launch();
    // Planted before Query, which makes the waiter start watching. The exit below is noticed only
    // if the waiter waits again after the error.
    machine.Fail("WaitForMultipleObjects", {.error = 6});
    Query(process);
    EXPECT_EQ(Call(process, &Tools::StartSession, SessionConfig()), sOk);
    End(process, 0);
    EXPECT_EQ(Value("Status"), 0u);
}

// The order of the four events is left to chance, so the results of the calls are ignored and only
// the final state is checked: no session, no channel on.
TEST_F(SupportToolsTest, HandlesSimultaneousStartStopExitAndTimeout) {
    for (int round = 0; round < 10; ++round) {
        const auto process = Begin();
        {
            // Declared before the threads, whose destructors join them at the end of the block, so
            // the interface outlives its use and is released before Restart.
            const auto tools = Get<Tools>();
            const std::jthread timeOut([&] { machine.clock().Advance(13h); });
            const std::jthread exit([&] { processes.End(process, 0); });
            const std::jthread user([&] {
                const winapi::ScopedRpcCall call(ui);
                std::ignore = tools->StopSession();
                std::ignore = tools->StartSession({});
            });
        }
        if (round % 2) Restart();
        Settle();
        // The user's StartSession may have come last, so this brings every order to the same end.
        std::ignore = Call(ui, &Tools::StopSession);
        EXPECT_EQ(Value("Status"), 0u);
        EXPECT_THAT(channels->On(), IsEmpty());
    }
}

}  // namespace
}  // namespace bl::support
