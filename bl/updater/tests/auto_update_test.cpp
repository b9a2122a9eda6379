#include "bl/updater/auto_update.h"

#include "bl/core/lifecycle.h"
#include "bl/updater/update_state.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/idle_state.h"
#include "tuva/host/power.h"
#include "update_fixture.h"

namespace bl::updater {
namespace {

using ost::ScheduleMode;
using std::chrono::minutes;
using tuva::ISystemPowerEvents;

struct Surroundings final
    : tuva::Implements<IUpdateState, IBl, tuva::IIdleState, tuva::IAVBasesInfoProvider2, IAutoUpdateEvents> {
    bool IsLastUpdateFailed() override { return failed; }
    DateTime GetLastUpdateTime() override { return last; }
    bool IsUpdateRunning() override { return running; }
    void SetUpdateRunning(bool) override {}
    void GetStartKind(StartupType& kind) override { kind = start; }
    bool IsInitMode() override { return false; }
    bool IsStartAfterReboot() override { return false; }
    bool IsStopping() override { return false; }
    bool IsIdle() override { return idle; }
    result_t GetBasesInfo(tuva::BasesInfo& info) override { return info.set = bases, tuva::sOk; }
    result_t OnUpdateAutoChanged(bool isAuto) override { return told.push_back(isAuto), tuva::sOk; }

    bool failed = false, running = false, idle = false;
    DateTime last = DateTime::Invalid();
    StartupType start = StartupType::FirstStartAfterInstall;
    tuva::BasesSet bases = tuva::BasesSet::Reduced;
    std::vector<bool> told;
};

struct AutoUpdateTest : UpdateFixture {
    AutoUpdateTest() {
        Put<IUpdateState>(now);
        Put<IBl>(now);
        Put<tuva::IIdleState>(now);
        PutEvents<ISystemPowerEvents>();
        PutEvents<tuva::IBasesTypeEvents>();
        Register(kAutoUpdate);
        EXPECT_EQ(Get<IAutoUpdateConstruct>()->Construct(&settings), tuva::sOk);
    }

    ost::cTaskSchedule Customized(ScheduleMode mode = ScheduleMode::Automatic) {
        ost::cTaskSchedule schedule;
        schedule.mode = mode;
        Fire(&ICustomizeSettingsEvent::OnCustomizeSettings, "Updater", schedule, 1,
             ost::CustomizeReason::Schedule, nullptr);
        return schedule;
    }
    // Returns the minutes until the planned run, and its start delay.
    std::pair<int, int> Planned() {
        const auto schedule = Customized();
        return {(schedule.firstRunTime - DateTime::Now().ToEpochSeconds()) / 60, schedule.startDelay};
    }
    bool Reschedules(const std::function<void()>& cause) {
        const std::uint32_t before = Read<ost::cTaskSchedule>().flags;
        cause();
        Settle();
        return (before ^ Read<ost::cTaskSchedule>().flags) == 4;
    }
    result_t Start(bool scheduled) {
        ost::cTaskStartInfo start;
        start.scheduled = scheduled;
        return *Hub<ITaskStartingEvent>()->FirstAnswer([](auto) { return true; },
                                                       &ITaskStartingEvent::OnTaskStarting,
                                                       Task(TaskState::NeverRun), &start);
    }

    AutoUpdateSettings settings{.successPeriod = 120, .failurePeriod = 20};
    const tuva::InterfacePtr<Surroundings> now = tuva::Make<Surroundings>();
};

TEST_F(AutoUpdateTest, PlansTheNextRunOnePeriodAfterTheLast) {
    EXPECT_EQ(Planned(), std::pair(0, 15));
    now->last = DateTime::Now();
    Advance(10min);
    environment->Set(u"UpdaterOsStartDelay", u"3");
    EXPECT_EQ(Planned(), std::pair(110, 3));
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Fire(&::updater::IUpdateProcessEvents::OnUpdateFinished, true);
    now->idle = true;
    EXPECT_EQ(Planned(), std::pair(50, 0));
    now->failed = true;
    EXPECT_EQ(Planned(), std::pair(10, 0));
    now->last = DateTime(~0ull - 1);
    EXPECT_EQ(Planned(), std::pair(0, 0));

    machine.clock().SetZone({.Bias = -90});
    EXPECT_EQ(Planned(), std::pair(90, 0));
    const auto schedule = Customized();
    EXPECT_THAT((std::array{schedule.type, schedule.reserved76, schedule.reserved104}), ElementsAre(4, 1, 2));
    EXPECT_EQ(Customized(ScheduleMode::ByTime).firstRunTime, 0);
}

TEST_F(AutoUpdateTest, LimitsTimesToWhatAScheduleCanHold) {
    now->last = DateTime(1);
    EXPECT_EQ(Customized().firstRunTime, 1);
    now->last = DateTime::Now();
    for (const std::uint32_t period : {50'000'000u, 0xFFFFFFFF}) {
        settings.successPeriod = period;
        EXPECT_EQ(Get<IAutoUpdateSettings>()->SetSettings(&settings), tuva::sOk);
        EXPECT_EQ(Customized().firstRunTime, 0xFFFFFFFF);
    }
    EXPECT_EQ(Get<IAutoUpdateSettings>()->SetSettings(nullptr), tuva::eInvalidArgument);
    EXPECT_EQ(Get<IAutoUpdateSettings>()->GetSettings(nullptr), tuva::eInvalidArgument);
}

TEST_F(AutoUpdateTest, SkipsTheStartDelayForReducedBasesAfterInstallation) {
    EXPECT_EQ(Get<IAutoUpdateInfo>()->SetHandlesReducedBases(true), tuva::sOk);
    EXPECT_EQ(Planned().second, 15);
    Put<tuva::IAVBasesInfoProvider2>(now);
    EXPECT_EQ(Planned().second, 0);
    now->bases = tuva::BasesSet::Full;
    EXPECT_EQ(Planned().second, 15);
    now->bases = tuva::BasesSet::Reduced, now->start = StartupType::FirstStartAfterReboot;
    EXPECT_EQ(Planned().second, 15);
}

TEST_F(AutoUpdateTest, RequiresTheInternetWhenAllSourcesAreOnline) {
    const auto needs = [&](std::initializer_list<std::pair<std::uint32_t, bool>> sources) {
        ost::UpdaterTaskSettings task;
        for (const auto& [protocol, inUse] : sources) {
            task.sources.emplace_back().protocol = ost::UpdateProtocol{protocol};
            task.sources.back().inUse = inUse;
        }
        Write(task);
        return Customized(ScheduleMode::ByTime).needsInternet;
    };
    EXPECT_TRUE(needs({{2, true}, {3, true}, {7, true}, {1, false}}));
    EXPECT_FALSE(needs({{7, true}, {1, true}}));
    EXPECT_FALSE(needs({{7, false}}));
    EXPECT_EQ(taskManager->DeleteProfile("Updater", nullptr), ost::sOk);
    EXPECT_FALSE(Customized().needsInternet);
    EXPECT_THAT(Traces(), HasSubstr("\"OnDemandTaskManager::GetTaskConfig() failed\" {task 'Updater'}: "
                                    "failed, Unknown task (0xa6410005)"));
}

TEST_F(AutoUpdateTest, DeniesScheduledRunsDuringAndSoonAfterSleep) {
    now->last = DateTime::Now();
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    EXPECT_EQ(Start(true), tuva::sOk);
    Fire(&ISystemPowerEvents::OnSystemSuspending);
    EXPECT_EQ(Start(true), tuva::eOperationCancelled);
    EXPECT_EQ(Start(false), tuva::sOk);
    Advance(130min);
    Fire(&ISystemPowerEvents::OnSystemWakedUp);
    const DateTime resumed = DateTime::Now();
    Advance(5min);
    EXPECT_EQ(Planned().first, 10);
    EXPECT_TRUE(Reschedules([&] { EXPECT_EQ(Start(true), tuva::eOperationCancelled); }));
    Advance(10min);
    EXPECT_EQ(Start(true), tuva::sOk);
    machine.clock().SetTime(resumed.ticks() - winapi::Ticks100ns(24h).count());
    EXPECT_EQ(Start(true), tuva::sOk);
    now->last = DateTime::Now();
    EXPECT_EQ(Planned().first, 120);
}

TEST_F(AutoUpdateTest, ReschedulesOnEachRelevantEvent) {
    const std::function<void()> causes[] = {
        [&] { Fire(&IUpdateStateChangedEvent::OnUpdateStateChanged); },
        [&] { Fire(&IUpdaterScheduleEvent::OnUpdaterScheduleChanged); },
        [&] { Fire(&IProfileSettingsChangedEvent::OnProfileSettingsChanged, Task({})); },
        [&] { Fire(&tuva::IBasesTypeEvents::OnBasesTypeChanged, 1u, 2u); },
        [&] { Fire(&ISystemPowerEvents::OnSystemWakedUp); },
        [&] { Fire(&::updater::IUpdateProcessEvents::OnUpdateFinished, false); },
        [&] { EXPECT_EQ(Get<IAutoUpdateSettings>()->SetSettings(&settings), tuva::sOk); },
    };
    const auto count = [&] {
        return std::ranges::count_if(causes, [&](const auto& cause) { return Reschedules(cause); });
    };
    EXPECT_EQ(count(), 0);
    EXPECT_TRUE(Reschedules([&] { Fire(&IStartupDelayedEvent::OnStartupDelayed); }));
    EXPECT_EQ(count(), std::ssize(causes));
    EXPECT_FALSE(Reschedules([&] { Fire(&tuva::IBasesTypeEvents::OnBasesTypeChanged, 1u, 3u); }));
    EXPECT_FALSE(
        Reschedules([&] { Fire(&IProfileSettingsChangedEvent::OnProfileSettingsChanged, Rollback({})); }));
    now->running = true;
    EXPECT_EQ(count(), 0);
    now->running = false;
    SetMode(ScheduleMode::ByTime);
    EXPECT_EQ(count(), 0);
}

TEST_F(AutoUpdateTest, RaisesAStateWhenUpdatesAreManual) {
    const auto info = Get<IAutoUpdateInfo>();
    EXPECT_EQ(Get<IAutoUpdateEventsSubscription>()->Subscribe(now.get()), tuva::sOk);
    SetMode(ScheduleMode::ByHand);
    bool isAuto = true;
    EXPECT_EQ(info->IsUpdateAuto(isAuto), tuva::sOk);
    EXPECT_FALSE(isAuto);
    EXPECT_TRUE(IsRaised("UpdateNotAuto"));

    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    SetMode(ScheduleMode::ByTime);
    Fire(&IProfileModifiedEvent::OnProfileModified, Task({}));
    EXPECT_EQ(taskManager->DeleteProfile("Updater", nullptr), ost::sOk);
    Fire(&IProfileModifiedEvent::OnProfileModified, Task({}));
    Settle();
    EXPECT_FALSE(IsRaised("UpdateNotAuto"));
    EXPECT_THAT(now->told, ElementsAre(false, false, true, false));
}

TEST_F(AutoUpdateTest, NeedsAnIdleUpdateFromThePlannedTime) {
    const auto info = Get<IAutoUpdateInfo>();
    EXPECT_EQ(info->IsIdleUpdateNeeded(), tuva::eNotFound);  // no schedule is armed
    taskManager->GetService("scheduler")->SetEnabled(false);
    now->last = DateTime::Now();
    Write(Customized());
    Advance(119min);
    EXPECT_EQ(info->IsIdleUpdateNeeded(), tuva::sFalse);
    Advance(1min);
    EXPECT_EQ(info->IsIdleUpdateNeeded(), tuva::sOk);
    SetMode(ScheduleMode::ByTime);
    EXPECT_EQ(info->IsIdleUpdateNeeded(), tuva::sFalse);
}

}  // namespace
}  // namespace bl::updater
