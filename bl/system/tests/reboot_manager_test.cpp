/*
 * Checks how the reboot manager tells reboots from plain restarts, and how it schedules, delays
 * and carries out service restarts and OS reboot requests. World plays the services that the
 * manager calls and writes each notable call into one list, so tests compare both the calls and
 * their order. Time is simulated: a test sets a time relative to now, then moves the clock with
 * ToldWithin, which also empties the list. World and the product data outlive a restart of the
 * logic, while a reboot of the simulated machine is a separate step.
 */
#include "bl/core/reboot_manager.h"

#include "bl/notifications/product_states.h"
#include "bl/notifications/questions.h"
#include "bl/system/install_marker.h"
#include "testing/fake_product_sync_data.h"
#include "testing/schedule_test.h"
#include "tuva/host/restart_control.h"
#include "tuva/text.h"
#include "winapi/machine/registry.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kRebootManager;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using tuva::DateTime;
using tuva::result_t;

constexpr std::uint32_t kRestart = 0x7E2954AD, kRestartNoAsk = 0x02D454E9, kOsReboot = 0x67F01BAA;

// Services and listeners that the manager calls.
struct World final
    : tuva::Implements<IProductStateWriter, tuva::IRestartControl, IModernAlertsSink, IRebootManagerEvents> {
    result_t Begin() override { return tuva::sOk; }
    void End() override {}
    result_t Set(std::string_view name, std::uint16_t) override { return Note(name); }
    result_t Clear(std::string_view) override { return tuva::eUnexpected; }
    bool IsSet(std::string_view) override { return false; }

    result_t RestartService() override { return Note("restart"); }
    result_t RebootOs() override { return Note("reboot"); }
    result_t OnRebootManagerEvent(std::uint32_t value) override { return Note(std::to_string(value)); }

    result_t Resolve(const RequestQueueKey& key, tuva::any_struct_t& payload) override {
        EXPECT_EQ(key.queueName, u"RebootProductRequestTag");
        // Without an answer the request counts as not resolved, which the manager must treat
        // differently from a refusal.
        if (!answer) return tuva::eNotFound;
        payload = tuva::any_struct_t(*answer);
        return tuva::sOk;
    }
    result_t ResolveAsync(const RequestQueueKey&, tuva::any_struct_t& payload, IActionRequestCallback* to,
                          tuva::InterfacePtr<IActionRequest>&) override {
        // Keeps the address of the caller's payload, not a copy, so that a test can fill in the
        // answer in place before it completes the request. The payload must therefore still exist
        // at that time.
        asked = &payload;
        callback = tuva::InterfacePtr(to);
        return tuva::sOk;
    }

    result_t Note(std::string_view what) {
        told.emplace_back(what);
        return tuva::sOk;
    }
    // Product states, restarts, reboots and events share this list, so a test can see that a state
    // was set before the restart followed.
    std::vector<std::string> told;
    std::optional<RebootRequestPayload> answer;
    tuva::InterfacePtr<IActionRequestCallback> callback;
    tuva::any_struct_t* asked = nullptr;
};

struct RebootManagerTest : vesp::ScheduleTest {
    RebootManagerTest() {
        Put<IProductSyncData>(data);
        Put<IProductStateWriter>(world);
        Put<tuva::IRestartControl>(world);
        Put<IModernAlertsSink>(world);
        Register(kRebootManager);
        SetProductType(u"VESP");
    }
    void SetProductType(std::u16string_view type) {
        machine.registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment", u"ProductType",
                                   type);
    }
    tuva::InterfacePtr<IRebootManager> Manager() { return Get<IRebootManager>(); }
    // Counts from the current simulated time, so the result shifts if the clock is moved between
    // two calls. A negative time gives a moment in the past.
    static DateTime In(winapi::Ticks100ns time) { return DateTime(DateTime::Now().ticks() + time.count()); }
    // Returns everything noted since the list was last emptied, including calls made before this
    // one. With 0s it just collects what is already there.
    std::vector<std::string> ToldWithin(winapi::Ticks100ns time) {
        Advance(time);
        return std::exchange(world->told, {});
    }

    // Starts the product in the same order as its lifecycle.
    std::pair<bool, StartupType> StartProduct() {
        Restart();
        stopping = false;
        // The mark name has to be known before the start info is read, as a mark left by an
        // installer is looked up under this name.
        Manager()->SetRebootMarkName("Pending");
        std::pair<bool, StartupType> start;
        Get<IProductRunInfo>()->GetStartInfo(start.first, start.second);
        Settle();  // schedules may run before the startup event
        Fire(&IStartupEvent::OnStartup, start.second != StartupType::NotFirstStartInSession);
        return start;
    }
    void Reboot() {
        // Puts some time between the last start and the reboot, so the two never share a
        // timestamp.
        Advance(1min);
        machine.Reboot();
    }

    const tuva::InterfacePtr<vesp::FakeProductSyncData> data = tuva::Make<vesp::FakeProductSyncData>();
    const tuva::InterfacePtr<World> world = tuva::Make<World>();
};

TEST_F(RebootManagerTest, DistinguishesRebootsFromRestartsAndClockChanges) {
    EXPECT_THAT(StartProduct(), Pair(false, StartupType::FirstStartAfterInstall));
    // A clock moved 1000 hours ahead must not pass for a reboot.
    machine.clock().SetTime(In(1000h).ticks());
    EXPECT_THAT(StartProduct(), Pair(false, StartupType::NotFirstStartInSession));
    Reboot();
    EXPECT_THAT(StartProduct(), Pair(true, StartupType::FirstStartAfterReboot));
    EXPECT_THAT(StartProduct(), Pair(false, StartupType::NotFirstStartInSession));
    EXPECT_EQ(Stored<std::uint32_t>("", "RebootsSinceInstall"), 1);
    // The start is recorded 3 hours ahead, then the clock goes back and the machine reboots a
    // minute later. The reboot time is now earlier than the last start, so comparing times alone
    // would miss this reboot.
    machine.clock().SetTime(In(3h).ticks());
    StartProduct();
    machine.clock().SetTime(In(-3h).ticks());
    Reboot();
    EXPECT_THAT(StartProduct(), Pair(true, StartupType::FirstStartAfterReboot));

    const std::u16string marker = u"Global\\" + std::u16string(GetInstallMarkerKeyName("vesp21.26"));
    // ElementsAre also fixes the number and order of the entries, so an extra access entry on the
    // marker fails the test.
    EXPECT_THAT(machine.SecurityOf(marker).entries,
                ElementsAre(winapi::AccessEntry{true, 0, winapi::READ_CONTROL, winapi::kEveryone},
                            winapi::AccessEntry{false, 0, winapi::DELETE, winapi::kEveryone}));
}

TEST_F(RebootManagerTest, CreatesTheSessionMarkerAfterAFailedAttempt) {
    SetProductType(std::u16string(200, u'x'));
    // The failure must not stop the start. It shows up just as result 5 in the trace.
    machine.Fail("AdjustTokenPrivileges", {.error = 5});
    StartProduct();
    EXPECT_THAT(Traces(), HasSubstr("in this session: no, set atom result: 5\n"));
    // Two more starts are needed: the first creates the marker that the failed attempt left out,
    // and the second finds it.
    StartProduct();
    StartProduct();
    EXPECT_THAT(Traces(), HasSubstr("in this session: yes, set atom result: 0\n"));
}

TEST_F(RebootManagerTest, KeepsTheInstallersMarkUntilTheReboot) {
    const std::u16string key =
        u"HKLM\\Software\\NorvaneLab\\" + std::u16string(GetInstallMarkerKeyName("Pending"));
    // Has the same name that StartProduct passes to SetRebootMarkName, so the manager takes it for
    // the installer's mark.
    machine.registry().Create(key);
    Store("", "NeedReboot", true);
    StartProduct();
    // A second start in the same session must neither drop the mark nor stay silent, hence the
    // state is reported twice.
    StartProduct();
    EXPECT_THAT(ToldWithin(0s), ElementsAre("UpdateNeedReboot", "UpdateNeedReboot"));
    EXPECT_TRUE(machine.registry().Exists(key));
    // The reboot settles the request: the next start removes the key, resets NeedReboot and
    // reports nothing.
    Reboot();
    StartProduct();
    EXPECT_THAT(ToldWithin(0s), IsEmpty());
    EXPECT_FALSE(machine.registry().Exists(key));
    EXPECT_EQ(Stored<bool>("", "NeedReboot"), false);
}

TEST_F(RebootManagerTest, RecognizesARebootBeforeTheFirstStart) {
    // There is no earlier start to compare with, so the install date in epoch seconds serves as
    // the reference. The reboot comes after it, and the first start reports both a reboot and a
    // fresh install.
    environment->Set(u"InstallDate", tuva::ToString16(DateTime::Now().ToEpochSeconds()));
    Store("", "NeedReboot", true);
    Reboot();
    EXPECT_THAT(StartProduct(), Pair(true, StartupType::FirstStartAfterInstall));
    EXPECT_EQ(Get<IProductRunInfo>()->GetRebootsSinceInstall(), 1);
    EXPECT_EQ(Stored<bool>("", "NeedReboot"), false);

    for (const char16_t* malformed : {u"yesterday", u"05.01.2026"}) {
        // An invalid last start sends the next start back to the install date. Without this line
        // the start recorded above would be used and the malformed text might never be parsed.
        Store("", "LastStart", DateTime::Invalid());
        environment->Set(u"InstallDate", malformed);
        EXPECT_THROW(StartProduct(), std::invalid_argument);
    }
}

TEST_F(RebootManagerTest, StoresRebootCountersAndTheFirstStartTime) {
    const DateTime time = In(1h);
    Get<IProductRunInfo>()->SetRebootsInUserMode(4);
    Get<IProductRunInfo>()->SetFirstStartInUserMode(time);
    // The counter goes on from 4 to 5 after this restart, which shows that it was read back from
    // storage.
    Restart();
    EXPECT_EQ(Get<IProductRunInfo>()->IncrementRebootsInUserMode(), 5);
    EXPECT_EQ(Stored<std::uint32_t>("", "RebootsInUserMode"), 5);
    EXPECT_EQ(Stored<DateTime>("", "FirstStartInUserMode"), time);
}

TEST_F(RebootManagerTest, DelaysARestartDuringPostponementsAndUpdates) {
    Manager()->PostponeReboot(false);
    Manager()->PostponeReboot(true);
    // The restart that needs no question is due after 10 minutes but is held back by the
    // postponement. The earlier time that needs a question isn't scheduled at all.
    Manager()->SetServiceRestartTimeNoAsk(In(10min));
    Manager()->SetServiceRestartTime(In(1min));
    EXPECT_EQ(DueIn(kRestart), std::nullopt);
    EXPECT_THAT(ToldWithin(10min), IsEmpty());

    Manager()->PostponeReboot(false);
    // Ending the postponement isn't enough while the updater runs. The attempt in minute 11 is put
    // off by one more minute, and the restart comes in minute 12, once the updater has finished.
    data->state.updaterRunning = true;
    EXPECT_THAT(ToldWithin(1min), IsEmpty());
    data->state.updaterRunning = false;
    EXPECT_EQ(DueIn(kRestartNoAsk), 1min);
    EXPECT_THAT(ToldWithin(1min), ElementsAre("ProductNeedRestart", "restart"));
    EXPECT_FALSE(Manager()->IsServiceRestartScheduled());
}

TEST_F(RebootManagerTest, RestartsOneMinuteAfterTheSuppressionEnds) {
    Get<IRebootManagerSetup>()->SetServiceRestartMode(ServiceRestartMode::DoNotAsk);
    Manager()->SetRebootServiceActivity(RebootServiceActivity::None);
    // While the activity is None, the request is remembered but doesn't count as scheduled. Its
    // time has long passed when restarts are allowed again, so it runs a full minute later:
    // nothing after 59 seconds, the restart at 60.
    Manager()->SetServiceRestartTime(In(1s));
    EXPECT_THAT(ToldWithin(1h), IsEmpty());
    EXPECT_FALSE(Manager()->IsServiceRestartScheduled());
    Manager()->SetRebootServiceActivity(RebootServiceActivity::Allow);
    EXPECT_THAT(ToldWithin(59s), IsEmpty());
    EXPECT_THAT(ToldWithin(1s), ElementsAre("ProductNeedRestart", "restart"));
}

TEST_F(RebootManagerTest, AsksAboutARestartUntilTheUserAnswers) {
    // No answer and a skipped question both keep the restart scheduled, and skipped outweighs
    // accepted in the second row. A plain refusal drops the request, and plain consent restarts
    // the service.
    const struct {
        std::optional<RebootRequestPayload> answer;
        bool restarts, asksAgain;
    } cases[] = {
        {std::nullopt, false, true},
        {RebootRequestPayload{.accepted = true, .skipped = true}, false, true},
        {RebootRequestPayload{}, false, false},
        {RebootRequestPayload{.accepted = true}, true, false},
    };
    for (const auto& c : cases) {
        world->answer = c.answer;
        Manager()->SetServiceRestartTime(In(1min));
        // Looking at the last note works because the state is set before the question is resolved.
        // A row without a restart thus ends with ProductNeedRestart.
        EXPECT_EQ(ToldWithin(1min).back(), c.restarts ? "restart" : "ProductNeedRestart");
        EXPECT_EQ(Manager()->IsServiceRestartScheduled(), c.asksAgain);
    }
}

TEST_F(RebootManagerTest, KeepsARebootRequestUntilTheReboot) {
    StartProduct();
    Manager()->SetOsRebootTime(In(2h));
    Manager()->SetOsRebootTime(In(1h));
    // The earliest time wins: of 2, 1 and 3 hours, 1 hour is kept, and it survives the restart of
    // the product.
    Manager()->SetOsRebootTime(In(3h));
    StartProduct();
    EXPECT_EQ(DueIn(kOsReboot), 1h);
    EXPECT_THAT(ToldWithin(1h), ElementsAre("UpdateNeedReboot"));
    EXPECT_THAT(ToldWithin(1h), IsEmpty());
    // The state is reported once per start, so the quiet hour above is followed by a new report
    // here.
    StartProduct();
    EXPECT_THAT(ToldWithin(0s), ElementsAre("UpdateNeedReboot"));

    Advance(1min);
    Manager()->SetOsRebootTime(In(1h));
    Manager()->SetServiceRestartTimeNoAsk(In(1h));
    // Both requests fall due while the product is stopping and must do nothing. The list isn't
    // emptied until the last check, so that check covers these two hours as well as the two after
    // the reboot.
    stopping = true;
    Advance(2h);
    machine.Reboot();
    StartProduct();
    EXPECT_FALSE(Manager()->IsOsRebootRequested());
    EXPECT_THAT(ToldWithin(2h), IsEmpty());
}

TEST_F(RebootManagerTest, RequestsAPostponedRebootOnceItIsAllowed) {
    Manager()->PostponeReboot(true);
    // The time has already passed, so the request is active at once, but the state stays
    // unreported until the postponement ends.
    Manager()->SetOsRebootTime(In(-1h));
    EXPECT_TRUE(Manager()->IsOsRebootRequested());
    EXPECT_THAT(ToldWithin(1h), IsEmpty());
    Manager()->PostponeReboot(false);
    EXPECT_THAT(ToldWithin(1min), ElementsAre("UpdateNeedReboot"));
}

TEST_F(RebootManagerTest, RebootsOnlyIfTheUserAgrees) {
    tuva::InterfacePtr<IActionRequest> request;
    EXPECT_EQ(Manager()->AskUserToRebootOs(request, 7), tuva::sOk);
    auto& payload = tuva::Cast<RebootRequestPayload>(*world->asked);
    EXPECT_EQ(payload.value, 7);
    // Writes the answer into the payload that the manager handed over, then completes the request
    // as the user interface would. The same callback is used for all three answers.
    const auto answer = [&](result_t result, bool accepted) {
        payload.accepted = accepted;
        EXPECT_EQ(world->callback->OnRequestCompleted(result, *world->asked), tuva::sOk);
        return ToldWithin(0s);
    };
    EXPECT_THAT(answer(tuva::sOk, false), IsEmpty());
    // The accepted flag counts only together with sOk, so any consent left in a cancelled request
    // is ignored.
    EXPECT_THAT(answer(tuva::sFalse, true), IsEmpty());
    EXPECT_THAT(Traces(), HasSubstr("Request to reboot OS has been cancelled"));
    EXPECT_THAT(answer(tuva::sOk, true), ElementsAre("reboot"));
}

TEST_F(RebootManagerTest, ForwardsEventsToSubscribers) {
    Subscribe<IRebootManagerEvents>(world.get());
    Get<IRebootManagerEventsSource>()->FireRebootManagerEvent(3);
    EXPECT_THAT(world->told, ElementsAre("3"));
}

}  // namespace
}  // namespace bl::system
