/*
 * Tests how init mode runs from the settings that switch it on to the reset that ends it. A test
 * typically writes a mode with SetSettings, runs the start check with Start, and then compares the
 * events the listener gathered, the stored settings or the traces. The order matters, because the
 * start check is expected to act on the mode sent before it. Waiters block on threads of their
 * own, so something in the test has to release them before it can finish.
 */
#include <future>

#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/message_dispatcher.h"
#include "bl/core/tm_events.h"
#include "host/framework/system_services.h"
#include "testing/fake_product_sync_data.h"
#include "testing/schedule_test.h"

namespace bl::migration {

extern const product_platform::LogicRegistryRecord kInitModeResetter;

namespace {

using namespace product_platform;
using testing::HasSubstr;
using testing::Not;
using tuva::result_t;

// Turns the events into one string in the order they arrive, so a single comparison checks which
// events came, with which argument and in which order. An unexpected extra event fails the
// comparison too.
struct Listener final : tuva::Implements<IInitModeEvent, IPostInstallEvent, IPostOsUpgradeEvent,
                                         IPostMigrateEvent, IInitModeResetEvent> {
    result_t OnInitMode(std::uint32_t mode) override { return Note("init " + std::to_string(mode)); }
    result_t OnPostInstall(InstallReason reason) override {
        return Note("install " + std::to_string(static_cast<int>(reason)));
    }
    result_t OnPostOsUpgrade() override { return Note("os"); }
    result_t OnPostMigrate() override { return Note("migrate"); }
    result_t OnInitModeReset() override { return Note("reset"); }

    result_t Note(const std::string& event) {
        heard += event + ";";
        return tuva::sOk;
    }
    std::string heard;
};

struct InitModeResetterTest : vesp::ScheduleTest {
    InitModeResetterTest() {
        Put<IProductSyncData>(data);
        Put<tuva::IServiceControl>(control);
        Register(kInitModeResetter);
        Subscribe<IInitModeEvent>(listener.get());
        Subscribe<IPostInstallEvent>(listener.get());
        Subscribe<IPostOsUpgradeEvent>(listener.get());
        Subscribe<IPostMigrateEvent>(listener.get());
        Subscribe<IInitModeResetEvent>(listener.get());
    }
    // The mode goes into the stored data as well as into the event, so later checks of data->state
    // see what the code under test wrote back.
    void SetSettings(std::uint32_t mode) {
        data->state.settings.InitMode = mode;
        Fire(&ISetSettingsEvent::OnSetSettings, data->state.settings);
    }
    // The result is taken before Settle, but callers see it only after the pending work has run,
    // so they can check events and settings at once.
    bool Start() {
        const bool interrupted = Get<IInitMode>()->CheckInitModeOnStart();
        Settle();
        return interrupted;
    }
    // The start value 99 matches none of the reasons the tests expect, so a provider that returns
    // sOk without writing the output is noticed.
    InstallReason Reason() {
        InstallReason reason{99};
        EXPECT_EQ(Get<IInstallReasonProvider>()->GetInstallReason(reason), tuva::sOk);
        return reason;
    }
    // The lambda holds its own interface pointer, so the object outlives the call on the other
    // thread. The future of std::async waits in its destructor, so a waiter that is not released
    // hangs the test instead of failing it.
    std::future<result_t> Waiter() {
        return std::async(std::launch::async,
                          [info = Get<IInitModeInfo>()] { return info->WaitForInitModeEnd(); });
    }

    const tuva::InterfacePtr<vesp::FakeProductSyncData> data = tuva::Make<vesp::FakeProductSyncData>();
    const tuva::InterfacePtr<host::ServiceControl> control = tuva::Make<host::ServiceControl>(u"Product");
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

// Bit 0x1 is set in each row that expects events; 0x40 alone gives the reason Upgrade but no
// start. With 0x1 set, 0x200 adds "os" and 0x800 adds "migrate", and either of them takes the
// place of "install". For example 0xA01 is 0x800 + 0x200 + 0x1, heard as "init
// 2561;os;migrate;reset;".
TEST_F(InitModeResetterTest, ReportsTheKindOfInstallation) {
    const struct {
        std::uint32_t mode;
        const char16_t* silent;
        InstallReason reason;
        std::string events;
    } cases[] = {
        {0x1, u"0", InstallReason::Installation, "init 1;install 0;reset;"},
        {0x41, u"0", InstallReason::Upgrade, "init 65;install 1;reset;"},
        {0x441, u"0", InstallReason::MinorUpgrade, "init 1089;install 2;reset;"},
        {0x441, u"1", InstallReason::SilentUpdate, "init 1089;install 3;reset;"},
        {0xC01, u"0", InstallReason::Migration, "init 3073;migrate;reset;"},
        {0x201, u"0", InstallReason::Installation, "init 513;os;reset;"},
        {0xA01, u"0", InstallReason::Migration, "init 2561;os;migrate;reset;"},
        {0x40, u"0", InstallReason::Upgrade, ""},
        {0, u"1", InstallReason::Upgrade, ""},
    };
    // The rows share one fixture, so state carries over from row to row. The reason is read before
    // Start, which shows that the settings event is enough to determine it, and std::exchange
    // empties the text for the next row.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        environment->Set(u"IsInstalledBySilentUpdate", c.silent);
        SetSettings(c.mode);
        EXPECT_EQ(Reason(), c.reason);
        EXPECT_EQ(Start(), !c.events.empty());
        EXPECT_EQ(std::exchange(listener->heard, {}), c.events);
    }
    // 1 is the number of InstallReason::Upgrade, as "install 1" in the second row shows, and the
    // last two rows expect that reason.
    EXPECT_EQ(Stored<std::uint32_t>("InitModeResetter", "InstallReason"), 1);
}

TEST_F(InitModeResetterTest, EndsInitModeAndStartsTheProductAgain) {
    int starts = 0;
    // The comma expression adds 1 for a start message and then returns sOk for whatever message
    // came in.
    const auto connection = context->dispatcher->RegisterHandler(
        MessageDispatcher::Mode::Listening, MessageDispatcher::Target::Object, ost::MessageClass::Core,
        [&](const ost::Message& message) { return starts += message.id == ost::kStart, ost::sOk; });
    SetSettings(0x41);
    auto waiter = Waiter();
    // A zero timeout makes this a check of the present state: the waiter has not returned while
    // init mode is on.
    EXPECT_EQ(waiter.wait_for(std::chrono::seconds(0)), std::future_status::timeout);

    EXPECT_TRUE(Start());
    EXPECT_EQ(waiter.get(), tuva::sOk);
    EXPECT_EQ(starts, 1);
    EXPECT_EQ(data->state.settings.InitMode, 0);
    EXPECT_TRUE(data->state.settingsChanged);
    EXPECT_THAT(Traces(), HasSubstr("TM init completed, rc = 0x00000000\n"));
    EXPECT_THAT(
        Traces(),
        HasSubstr("values:\n\tBL_INITMODE_INIT: 1\n\tBL_INITMODE_UPGRADE: 1\n\tBL_INITMODE_OSUPGRADE: 0"));

    // Both flags begin with the opposite of the expected value, so each call has to write its
    // output. The current state and the state at start differ once init mode has ended.
    bool now = true, atStart = false;
    EXPECT_EQ(Get<IInitModeInfo>()->IsInitMode(now), tuva::sOk);
    EXPECT_EQ(Get<IInitModeInfo>()->WasInitModeAtStart(atStart), tuva::sOk);
    EXPECT_TRUE(!now && atStart);
    EXPECT_FALSE(Start());
}

// The waiter is released with sOk although init mode stays on, so the end of the wait does not
// prove that the mode was reset.
TEST_F(InitModeResetterTest, KeepsInitModeWhenNotRunningAsAService) {
    control->SetRunMode(1);
    SetSettings(1);
    EXPECT_TRUE(Start());
    EXPECT_EQ(Waiter().get(), tuva::sOk);
    EXPECT_TRUE(Get<IInitMode>()->IsInitMode());
    EXPECT_THAT(listener->heard, Not(HasSubstr("reset")));
}

// The stored mode stays 1, so the next start finds it again. The stop event has to let the waiter
// go, otherwise get() would block.
TEST_F(InitModeResetterTest, KeepsInitModeForTheNextStartWhenStopping) {
    stopping = true;
    SetSettings(1);
    EXPECT_TRUE(Start());
    EXPECT_EQ(data->state.settings.InitMode, 1);
    auto waiter = Waiter();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(waiter.get(), tuva::sOk);
}

TEST_F(InitModeResetterTest, KeepsInitModeOffWhenOldSettingsAreWritten) {
    // Sends settings that carry the old mode 0x41 through the event and returns what the handlers
    // left in them.
    const auto customized = [&](ost::CustomizeReason reason) {
        ost::cBLSettings settings;
        settings.InitMode = 0x41;
        Fire(&ICustomizeSettingsEvent::OnCustomizeSettings, "Product", settings, 0, reason, nullptr);
        return settings.InitMode;
    };
    SetSettings(1);
    EXPECT_EQ(customized(ost::CustomizeReason::SettingsChange), 0x41);
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, data->state.settings, ost::cBLSettings());
    // Only the combination counts: the mode is cleared for SettingsChange after the changed event,
    // but neither for Schedule nor before that event.
    EXPECT_EQ(customized(ost::CustomizeReason::Schedule), 0x41);
    EXPECT_EQ(customized(ost::CustomizeReason::SettingsChange), 0);
}

TEST_F(InitModeResetterTest, RemembersTheFirstWindowUntilARestart) {
    bool shown = false;
    EXPECT_EQ(Get<IFirstWindowShown>()->SetFirstWindowShown(), tuva::sOk);
    EXPECT_EQ(Get<IFirstWindowShown>()->IsFirstWindowShown(shown), tuva::sOk);
    EXPECT_TRUE(shown);
    Restart();
    // shown is still true from the call before the restart, so the expected false must have been
    // written by this call.
    EXPECT_EQ(Get<IFirstWindowShown>()->IsFirstWindowShown(shown), tuva::sOk);
    EXPECT_FALSE(shown);
}

}  // namespace
}  // namespace bl::migration
