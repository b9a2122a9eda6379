/*
 * Checks when user interface events are released after a logon, and how a session's guard file
 * follows its connected user interfaces. The fixture prepares a simulated machine, registers the
 * logic and subscribes one listener that records what it hears. Tests then move the clock, fire
 * lifecycle or session events and create GuiClient objects, whose lifetime is the connection.
 * While a wait runs, ready events are held back; when it ends, "settled" comes first and the held
 * events follow. Disconnections are not held back.
 */
#include "bl/product/ui_load_control.h"

#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "host/framework/system_services.h"
#include "instance_guard.h"
#include "testing/gui_client.h"
#include "testing/schedule_test.h"
#include "tuva/host/sessions.h"
#include "tuva/windows/scrambled_name.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kOstRemoteApi, kUiLoadControl;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::result_t;
using vesp::GuiClient;

// Reports a first start after a reboot throughout; initMode is the one answer that a test changes.
struct Lifecycle final : tuva::Implements<IBl> {
    void GetStartKind(StartupType& kind) override { kind = StartupType::FirstStartAfterReboot; }
    bool IsInitMode() override { return initMode; }
    bool IsStartAfterReboot() override { return true; }
    bool IsStopping() override { return false; }
    bool initMode = false;
};

// Used by the listener and by the expectations alike, so the wording of an entry is defined once.
std::string Ready(std::uint32_t pid) {
    return "ready " + std::to_string(pid);
}
std::string Gone(std::uint32_t pid) {
    return "gone " + std::to_string(pid);
}

struct Listener final : tuva::Implements<IReadyBootCompletedEvent, IGuiReadyEvent, IGuiDisconnectedEvent> {
    result_t OnReadyBootCompleted() override {
        // Recorded before the throw, so the entry survives it. The ready events expected after
        // "settled" show that the failure does not stop them.
        heard.push_back("settled");
        throw std::runtime_error("and nothing is lost by that");
    }
    result_t OnGuiReady(std::uint32_t pid) override { return heard.push_back(Ready(pid)), tuva::sOk; }
    result_t OnGuiDisconnected(std::uint32_t pid) override { return heard.push_back(Gone(pid)), tuva::sOk; }
    std::vector<std::string> heard;
};

// The user has just logged on.
struct UiLoadControlTest : vesp::ScheduleTest {
    // The data folder and its registry value come before the registrations, and GuardFile() builds
    // its paths on the same folder. The listener subscribes after both logic records are
    // registered.
    UiLoadControlTest() {
        machine.files().MakeFolder(u"C:\\Data");
        machine.registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment", u"DataRoot",
                                   u"C:\\Data");
        Put<IBl>(lifecycle);
        tuva::InterfacePtr<tuva::IStorage> hostValues;
        tuva::Check(tuva::Get<tuva::IRegistryStorageFactory>(*locator)->CreateRegistryStorage(
            "hklm\\Software\\Host", hostValues, true));
        Put<tuva::ISystemInfoProvider>(tuva::Make<host::SystemInfoProvider>(*hostValues));
        PutEvents<tuva::ISessionChangeEvent>();
        Register(kOstRemoteApi);
        Register(kUiLoadControl);
        Subscribe<IReadyBootCompletedEvent>(listener.get());
        Subscribe<IGuiReadyEvent>(listener.get());
        Subscribe<IGuiDisconnectedEvent>(listener.get());
    }

    void Start() {
        Fire(&IStartupEvent::OnStartup, true);
        Settle();
    }
    void StartSettled() {
        // Passing the 90 seconds before the start makes the logon old enough, so "settled" comes
        // at once and the test begins with no wait running.
        Advance(90s);
        Start();
        EXPECT_THAT(Heard(), ElementsAre("settled"));
    }
    void Change(std::uint8_t code, std::uint64_t session) {
        Fire(&tuva::ISessionChangeEvent::OnSessionChange, code, session);
    }
    std::vector<std::string> Heard() { return std::exchange(listener->heard, {}); }
    // Expects no events until `time` is over, and returns those that follow.
    std::vector<std::string> HeardAfter(std::chrono::seconds time) {
        // Checks the moment from both sides: for 60 seconds, nothing may come in the first 59 and
        // the events must come with the last one.
        Advance(time - 1s);
        EXPECT_THAT(Heard(), IsEmpty());
        Advance(1s);
        return Heard();
    }
    static std::u16string GuardFile(std::u16string_view session) {
        // The session number is appended after the name is scrambled, so the files of different
        // sessions differ just in their ending.
        return u"C:\\Data\\" +
               std::u16string(tuva::ScrambleName(u"QMX.Mutex.Norvane.GUIMutex", u"qmxui").append(session));
    }

    const tuva::InterfacePtr<Lifecycle> lifecycle = tuva::Make<Lifecycle>();
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST_F(UiLoadControlTest, AnnouncesUserInterfacesAfterTheLastLogonHasSettled) {
    // The hour makes the first session's logon old. Guest's logon is 30 seconds old at the start,
    // so 60 of the 90 seconds remain, which shows that the latest logon counts.
    Advance(1h);
    machine.accounts().LogOn(u"Guest", 2);
    Advance(30s);
    Start();
    const GuiClient patient(*taskManager, 1);
    // This client is a temporary and disconnects at the end of the statement. Its departure is
    // reported during the wait, and no ready event for it follows later.
    const std::uint32_t impatient = GuiClient(*taskManager, 2).pid;
    EXPECT_THAT(Heard(), ElementsAre(Gone(impatient)));
    EXPECT_TRUE(Get<IUiLoadControl>()->IsGuiEventsPostponed());
    EXPECT_THAT(HeardAfter(60s), ElementsAre("settled", Ready(patient.pid)));

    // A further lifecycle event after the wait starts no new one: the late client is announced
    // directly, without a second "settled".
    Fire(&IPostOsUpgradeEvent::OnPostOsUpgrade);
    const GuiClient late(*taskManager, 2);
    EXPECT_THAT(Heard(), ElementsAre(Ready(late.pid)));
}

TEST_F(UiLoadControlTest, DoesNotWaitWithoutASession) {
    // With nobody logged on there is nothing to wait for, so the install event settles at once.
    // The start that follows must not announce it again.
    machine.accounts().LogOff(1);
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Installation);
    EXPECT_THAT(Heard(), ElementsAre("settled"));
    Start();
    EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(UiLoadControlTest, WaitsTheFullTimeIfTheClockWasSetBack) {
    // The clock counts in units of 100 ns, so one hour is 36,000,000,000 ticks. The logon now lies
    // in the future, and the wait must be the full 20 seconds, not an hour longer.
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(1h).count());
    EXPECT_EQ(Get<IUiLoadControl>().As<IUiLoadControlSettings>()->SetGuiWaitTimeout(20), 20);
    Start();
    EXPECT_THAT(HeardAfter(20s), ElementsAre("settled"));
}

TEST_F(UiLoadControlTest, RestartsTheWaitAtNewLogonsAndEndsItAtLogoff) {
    StartSettled();
    Change(tuva::kSessionLogon, 2);
    Advance(50s);
    // A repeated logon of the same session does not restart the wait: 50 and 40 seconds make up
    // the 90 counted from the first one.
    Change(tuva::kSessionLogon, 2);
    EXPECT_THAT(HeardAfter(40s), ElementsAre("settled"));

    Change(tuva::kSessionLogon, 2);
    Advance(50s);
    // A logon of another session does restart it, so the full 90 seconds follow. The logoff of
    // session 2 changes nothing, because the wait now belongs to session 3.
    Change(tuva::kSessionLogon, 3);
    Change(tuva::kSessionLogoff, 2);
    EXPECT_THAT(HeardAfter(90s), ElementsAre("settled"));

    Change(tuva::kSessionLogon, 4);
    const GuiClient ui(*taskManager, 1);
    // Session 4 is the one being waited for, so its logoff ends the wait at once and releases the
    // held ready event.
    Change(tuva::kSessionLogoff, 4);
    EXPECT_THAT(Heard(), ElementsAre("settled", Ready(ui.pid)));
}

TEST_F(UiLoadControlTest, DoesNotWaitInInitMode) {
    lifecycle->initMode = true;
    Start();
    const GuiClient ui(*taskManager, 1);
    // A logon starts no wait in this mode either. The 90 seconds below prove that no late
    // "settled" turns up.
    Change(tuva::kSessionLogon, 2);
    EXPECT_FALSE(Get<IUiLoadControl>()->IsGuiEventsPostponed());
    Advance(90s);
    EXPECT_THAT(Heard(), ElementsAre(Ready(ui.pid)));
}

TEST_F(UiLoadControlTest, CancelsTheWaitWhenTheProductStops) {
    Start();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Advance(90s);
    EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(UiLoadControlTest, CancelsAWaitThatBeginsDuringTheStop) {
    StartSettled();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    // No wait was running when the stop was announced, so one that begins afterwards has to be
    // dropped too.
    Change(tuva::kSessionLogon, 2);
    Restart();
    Advance(90s);
    EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(UiLoadControlTest, GuardsASessionUntilItsLastUserInterfaceDisconnects) {
    machine.accounts().LogOn(u"Guest", 2);
    // Held in optionals so that the test can disconnect them one at a time.
    std::optional<GuiClient> first(std::in_place, *taskManager, 1), second(std::in_place, *taskManager, 1);
    const GuiClient other(*taskManager, 2);
    const std::string mutex = machine.files().Read(GuardFile(u"1"));
    EXPECT_THAT(mutex, testing::MatchesRegex("Global\\\\[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}"));
    EXPECT_NE(machine.files().Read(GuardFile(u"2")), mutex);
    first.reset();
    EXPECT_TRUE(machine.files().Exists(GuardFile(u"1")));

    // The last disconnect must therefore be matched to session 1 without asking about the process.
    machine.processes().End(second->pid);  // its session can't be looked up anymore
    second.reset();
    EXPECT_FALSE(machine.files().Exists(GuardFile(u"1")));
    EXPECT_TRUE(machine.files().Exists(GuardFile(u"2")));
}

TEST_F(UiLoadControlTest, KeepsTheGuardWhenAnUnguardedUserInterfaceDisconnects) {
    StartSettled();
    // The two failures are used up by the first two clients, which are still announced or served
    // without a guard. The third client gets one.
    machine.Fail("CreateMutexA", {.error = winapi::ERROR_ACCESS_DENIED, .times = 2});
    const std::uint32_t alone = GuiClient(*taskManager, 1).pid;
    EXPECT_THAT(Heard(), ElementsAre(Ready(alone), Gone(alone)));

    std::optional<GuiClient> unguarded(std::in_place, *taskManager, 1);
    const GuiClient guarded(*taskManager, 1);
    // This client never held the guard, so its departure must not delete the file that belongs to
    // the other client of the session.
    unguarded.reset();
    EXPECT_TRUE(machine.files().Exists(GuardFile(u"1")));
}

TEST_F(UiLoadControlTest, AllowsOnlyOneHolderOfAGuard) {
    // A name already in the file is reused and not replaced. While the first guard is held, a
    // second one for the same session is refused.
    machine.files().Write(GuardFile(u"1"), "Global\\Left");
    GuiInstanceGuard guard, second;
    EXPECT_EQ(CreateGuiInstanceGuard(1, guard), tuva::sOk);
    EXPECT_EQ(machine.files().Read(GuardFile(u"1")), "Global\\Left");
    EXPECT_EQ(CreateGuiInstanceGuard(1, second), tuva::eAlreadyExists);

    // A write cut off after 3 bytes is an error, but a file that cannot be opened is not: the call
    // succeeds and leaves the guard empty. Callers must test the guard as well as the result.
    machine.Fail("WriteFile", {.transfer = 3});
    EXPECT_EQ(CreateGuiInstanceGuard(2, second), tuva::eUnexpected);
    machine.Fail("CreateFileW", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(CreateGuiInstanceGuard(2, second), tuva::sOk);
    EXPECT_FALSE(second);
}

}  // namespace
}  // namespace bl::product
