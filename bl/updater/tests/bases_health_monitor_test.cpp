/*
 * Drives the logic registered as kBasesHealthMonitor through task notifications, lifecycle events
 * and clock steps, and checks what it stores, traces and asks of its surroundings. The fixture
 * puts a settings file on a simulated disk and supplies fakes for the reboot manager, the event
 * sink and the update controller, whose counters the tests compare. Failure counts are kept in the
 * store under BasesHealthMonitor and outlast Restart, so a test builds up a history by repeating
 * Restart and Fail. Settings have to be written before the monitor handles its first failure.
 */
#include "bl/core/lifecycle.h"
#include "bl/core/product_features.h"
#include "bl/core/reboot_manager.h"
#include "bl/error_reports/dump_events.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/legacy_events.h"
#include "host/framework/documents.h"
#include "host/framework/packed_io.h"
#include "tuva/host/power.h"
#include "update_fixture.h"
#include "winapi/machine/files.h"

namespace bl::updater {
namespace {

using error_reporting::IErrorReportingEvents;

// One of the two codes Tune lists as critical. Its top bit is set, so the trace shows it
// sign-extended to 64 bits, as 0xffffffff8000005a.
constexpr std::uint32_t kCritical = 0x8000005A;

struct Neighbours final : tuva::Implements<IRebootManager, ILegacyEventSinkStub> {
    // Adds 1 for a restart at exactly the present moment and 0 for another time, so the tests
    // count immediate restarts.
    void SetServiceRestartTime(DateTime time) override { restarts += time == DateTime::Now(); }
    bool IsServiceRestartScheduled() override { return false; }
    void SetRebootServiceActivity(RebootServiceActivity) override {}
    void SetOsRebootTime(DateTime) override {}
    result_t AskUserToRebootOs(tuva::InterfacePtr<IActionRequest>&, std::uint32_t) override {
        return tuva::eUnexpected;
    }
    void FireRebootManagerEvent(std::uint32_t) override {}
    void SetRebootMarkName(std::string_view) override {}
    bool IsOsRebootRequested() override { return false; }
    void PostponeReboot(bool) override {}
    void SetServiceRestartTimeNoAsk(DateTime) override {}

    // Checks the content of a record on arrival, as the tests themselves compare just the number
    // of records.
    result_t SendEvent(const LegacyEvent& event, const LegacyEventData& data) override {
        const auto& record = *data.As<BasesRebuildStatistics>();
        EXPECT_EQ(event.taskName + event.taskType, u"UpdaterUpdater");
        EXPECT_EQ(std::pair(record.eventCode, record.resultCode), std::pair(0x53F2C66Cu, 0xFF00u));
        return ++records, tuva::sOk;
    }

    std::atomic<int> restarts = 0, records = 0;
};

struct BasesHealthMonitorTest : UpdateFixture {
    BasesHealthMonitorTest() {
        environment->Set(u"Data", u"C:\\Data");
        Put<tuva::IXmlStorageFactory2>(tuva::Make<host::XmlStorageFactory>());
        Put<tuva::IPackedIOFactory>(tuva::Make<host::PackedIOFactory>());
        Put<IUpdateController>(controller);
        Put<IRebootManager>(neighbours);
        Put<ILegacyEventSinkStub>(neighbours);
        PutEvents<tuva::ISystemPowerEvents>();
        PutEvents<IProductFeatureProviderEvents>();
        PutEvents<IErrorReportingEvents>();
        Register(kBasesHealthMonitor);
    }

    // Puts the given XML elements unescaped next to the critical codes 5 and 2147483738, which is
    // kCritical in decimal.
    void Tune(const std::string& values) {
        machine.files().Write(
            u"C:\\Data\\csprmz.xms",
            "<Settings><BasesHealthMonitorUpdatableParams><CriticalUpdateErrorCodes><Code>5</Code><Code>" +
                std::to_string(kCritical) + "</Code></CriticalUpdateErrorCodes>" + values +
                "</BasesHealthMonitorUpdatableParams></Settings>");
    }
    void Fail(int times) {
        while (times--) Notify(Task(TaskState::Failed, kCritical));
    }
    // Empty when nothing is stored under the name, which the tests tell apart from a stored 0.
    std::optional<std::uint32_t> Number(std::string_view name) {
        return Stored<std::uint32_t>("BasesHealthMonitor", name);
    }
    bool IsProtected() { return Read<ost::cCfg>("Protection").enabled; }

    const tuva::InterfacePtr<FakeController> controller = tuva::Make<FakeController>();
    const tuva::InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
};

TEST_F(BasesHealthMonitorTest, RestartsTheServiceAfterRepeatedCriticalResults) {
    Tune("<UpdateMinHoursFailPeriod>0</UpdateMinHoursFailPeriod><UpdateMaxFailCount>3</UpdateMaxFailCount>");
    // The first failure is dated one tick ahead of the clock. The next failure must replace such a
    // date with the present time.
    Store("BasesHealthMonitor", "FirstUpdateFailTime", DateTime(DateTime::Now().ticks() + 1));
    Fail(1);
    // The 0 hours from the file aren't accepted and give way to 24, the 3 is kept, and the product
    // limit, absent from the file, is 5.
    EXPECT_THAT(Traces(),
                HasSubstr("result codes [0x5;0x8000005a] marks as critical; updateMinHoursFailPeriod = 24; "
                          "updateMaxFailCount = 3; productMaxFailCount = 5"));
    EXPECT_THAT(Traces(), HasSubstr("Update bases failed with error = 0xffffffff8000005a"));
    EXPECT_THAT((std::array{Number("UpdateMinHoursFailPeriod"), Number("UpdateMaxFailCount"),
                            Number("ProductMaxFailCount")}),
                ElementsAre(24, 3, 5));
    EXPECT_EQ(Stored<DateTime>("BasesHealthMonitor", "FirstUpdateFailTime"), DateTime::Now());
    // The full 24 hours have now passed since the first failure, so the count alone holds back a
    // restart.
    Advance(24h);
    // Code 1 isn't on the critical list, and the next notification carries true as its third
    // argument; neither is counted. The completed task with code 5 raises the count from 1 to 2,
    // one short of the limit 3.
    Notify(Task(TaskState::Failed, 1));
    Notify(Task(TaskState::Failed, kCritical, true));
    Notify(Task(TaskState::Completed, 5));  // critical although it completed
    EXPECT_EQ(Number("UpdateFailCount"), 2);
    EXPECT_EQ(neighbours->restarts, 0);
    // The count reaches 3 and then 4, and both failures ask for a restart.
    Fail(2);
    EXPECT_EQ(neighbours->restarts, 2);

    // Completion without a critical code ends the series. The next failure opens a new period, and
    // one second before its end a count of 4 exceeds the limit without causing a restart.
    Notify(Task(TaskState::Completed));
    EXPECT_EQ(Number("UpdateFailCount"), 0);
    Fail(1);
    Advance(24h - 1s);
    Fail(3);
    EXPECT_EQ(neighbours->restarts, 2);
    EXPECT_EQ(neighbours->records, 0);
}

TEST_F(BasesHealthMonitorTest, NeverRestartsTheServiceWhenThePeriodIsHuge) {
    // In units of 100 ns this period is 9,223,372,044,000,000,000, just above the largest signed
    // 64-bit number, 9,223,372,036,854,775,807. An overflow could make it look as if it had
    // already passed.
    Tune("<UpdateMinHoursFailPeriod>256204779</UpdateMinHoursFailPeriod>");
    Fail(6);
    EXPECT_EQ(neighbours->restarts, 0);
}

TEST_F(BasesHealthMonitorTest, IgnoresFailedUpdatesWithoutValidParameters) {
    for (const std::string_view content : {"<Settings><BasesHe", "\x1f\x8b\x08 cut", "<Other/>",
                                           "<Settings><BasesHealthMonitorUpdatableParams/></Settings>"}) {
        machine.files().Write(u"C:\\Data\\csprmz.xms", content);
        // Makes the monitor read the changed file. It finds no usable parameters, so the failure
        // isn't counted and no limit is stored.
        Restart();
        Fail(1);
        EXPECT_EQ(Number("UpdateFailCount"), std::nullopt);
        EXPECT_EQ(Number("UpdateMaxFailCount"), std::nullopt);
    }
    // Four rounds of Restart without an orderly stop count as four failed runs, even with no
    // usable parameters.
    EXPECT_EQ(Number("ProductFailCount"), 4);
}

TEST_F(BasesHealthMonitorTest, CountsAbnormalExits) {
    // Neither OnGoingToStop nor OnSystemShutdown is fired, so each of the two rounds adds one
    // abnormal exit.
    const auto crashTwice = [&] {
        for (int i = 0; i < 2; ++i) Restart(), Create(kBasesHealthMonitor);
    };
    crashTwice();
    Fire(&IErrorReportingEvents::OnNewDumpsChecked, true);
    EXPECT_EQ(Number("ProductFailCount"), 2);
    // False takes one exit back, while true left the count at 2.
    Fire(&IErrorReportingEvents::OnNewDumpsChecked, false);
    EXPECT_EQ(Number("ProductFailCount"), 1);
    Fire(&tuva::ISystemPowerEvents::OnSystemShutdown);
    EXPECT_EQ(Number("ProductFailCount"), 0);

    crashTwice();
    ost::cBLSettings with, without;
    // The two settings differ in dump writing. After these events the answer false no longer
    // lowers the count, which stays at 2.
    without.m_bEnableDumpWriting = 0;
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, with, without);
    Fire(&ISetSettingsEvent::OnSetSettings, with);
    Fire(&IErrorReportingEvents::OnNewDumpsChecked, false);
    EXPECT_EQ(Number("ProductFailCount"), 2);
    // Clears the whole count, from 2 to 0, instead of taking back one exit.
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(Number("ProductFailCount"), 0);
}

TEST_F(BasesHealthMonitorTest, DisablesProtectionUntilNewBasesAreInstalled) {
    // With state 0 the startup leads to an update and to disabled protection. Completion sets the
    // state to 1, and the second startup below starts nothing.
    Store("BasesHealthMonitor", "BasesState", 0u);
    Fire(&IStartupEvent::OnStartup, true);
    Notify(Task(TaskState::Stopped));
    EXPECT_EQ(controller->starts, 1);
    EXPECT_FALSE(IsProtected());
    EXPECT_EQ(Stored<bool>("BasesHealthMonitor", "IsDisableProfileProtection"), true);
    // Sent twice to show that the recovery is reported once: records stays at 1.
    Notify(Task(TaskState::Completed));
    Notify(Task(TaskState::Completed));
    EXPECT_TRUE(IsProtected());
    EXPECT_EQ(Number("BasesState"), 1);
    EXPECT_EQ(neighbours->records, 1);
    Fire(&IStartupEvent::OnStartup, true);
    EXPECT_EQ(controller->starts, 1);
}

TEST_F(BasesHealthMonitorTest, EnablesOnlyProtectionThatItDisabled) {
    const auto feature = [&](FeatureState state) {
        // The unrelated feature is enabled in every call, so a monitor that ignored the name would
        // restore protection in the Blocked case.
        Fire(&IProductFeatureProviderEvents::OnFeaturesStatusChanged,
             tuva::vector_t<FeatureStatusChange>{{"Other", FeatureState::Enabled, {}},
                                                 {"Protection", state, {}}});
        // Lets pending work finish, as the profile could still show its old state.
        Settle();
        return IsProtected();
    };
    Store("BasesHealthMonitor", "BasesState", 0u);
    Fire(&IStartupEvent::OnStartup, true);
    Settle();
    EXPECT_FALSE(feature(FeatureState::Blocked));
    EXPECT_TRUE(feature(FeatureState::Enabled));

    // Here the test turns protection off, not the monitor, so neither a completed update nor the
    // enabled feature may turn it on again.
    EXPECT_EQ(taskManager->EnableProfile("Protection", false, false, nullptr), ost::sOk);
    Notify(Task(TaskState::Completed));
    EXPECT_FALSE(feature(FeatureState::Enabled));
}

}  // namespace
}  // namespace bl::updater
