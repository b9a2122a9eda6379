#include <future>

#include "bl/core/init_mode.h"
#include "bl/core/logic.h"
#include "bl/core/product_sync_data.h"
#include "bl/core/reboot_manager.h"
#include "bl/core/tm_events.h"
#include "host/framework/documents.h"
#include "testing/schedule_test.h"
#include "tuva/host/power.h"
#include "tuva/host/service_control.h"
#include "tuva/host/trace_control.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kBl, kProductSyncData;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::result_t;

// Stands in for the neighbors of `Bl`, and records the calls to them in order.
struct World final : tuva::Implements<IInitMode, IProductRunInfo, tuva::IShutdown, tuva::IServiceControl,
                                      ILongRunObserver, IProductReadyEvent, ISetSettingsEvent, IStartupEvent,
                                      IInitFinishedEvent, IReadyForDelayedStartEvent, IStartupDelayedEvent,
                                      IDelayedTasksStartedEvent, IProductSettingsChangedEvent,
                                      ITracesEnabledEvent, IBeforeGoingToStopEvent, IGoingToStopEvent> {
    result_t Tell(const std::string& what) {
        {
            std::scoped_lock lock(mutex);
            told.push_back(what);
        }
        if (const auto reaction = on.find(what); reaction != on.end()) reaction->second();
        return tuva::sOk;
    }
    std::vector<std::string> Told() {
        std::scoped_lock lock(mutex);
        return std::exchange(told, {});
    }
    static std::string AutoStart(const ost::Serializable& settings) {
        return std::to_string(ost::Cast<ost::cBLSettingsBase>(&settings)->autoStart);
    }

    bool IsInitMode() override { return initMode; }
    std::uint32_t GetInitMode() override { return initMode; }
    bool CheckInitModeOnStart() override { return initMode; }

    void GetStartInfo(bool& afterReboot, StartupType& kind) override {
        tuva::Check(startKind != StartupType::Unknown);
        afterReboot = startKind == StartupType::FirstStartAfterReboot;
        kind = startKind;
    }
    std::uint32_t GetRebootsSinceInstall() override { return 0; }
    void SetRebootsSinceInstall(std::uint32_t) override {}
    std::uint32_t GetRebootsInUserMode() override { return 0; }
    void SetRebootsInUserMode(std::uint32_t) override {}
    std::uint32_t IncrementRebootsInUserMode() override { return 0; }
    void GetFirstStartInUserMode(tuva::DateTime&) override {}
    void SetFirstStartInUserMode(tuva::DateTime) override {}

    result_t SetAutoStartMode(bool) override { return tuva::sOk; }
    result_t GetRunMode(std::uint32_t&) override { return tuva::sOk; }
    result_t ReportStopPending() override { return Tell("stop pending"); }
    result_t StopService() override { return tuva::sOk; }
    result_t Shutdown() override { return Tell("clients shut down"); }
    result_t OnLongRunEnded() override { return Tell("long run"); }

    result_t OnProductReady() override { return Tell("ready"); }
    result_t OnSetSettings(const ost::Serializable& settings) override {
        return Tell("settings " + AutoStart(settings));
    }
    result_t OnStartup(bool first) override { return Tell(first ? "first startup" : "startup"); }
    result_t OnInitFinished() override { return Tell("init finished"); }
    result_t OnReadyForDelayedStart() override { return Tell("ready for delayed"); }
    result_t OnStartupDelayed() override { return Tell("delayed"); }
    result_t OnDelayedTasksStarted() override { return Tell("tasks started"); }
    result_t OnProductSettingsChanged(const ost::Serializable& before,
                                      const ost::Serializable& now) override {
        return Tell("settings " + AutoStart(before) + " -> " + AutoStart(now));
    }
    result_t OnTracesEnabled() override { return Tell("traces"); }
    result_t OnBeforeGoingToStop() override { return Tell("before stop"); }
    result_t OnGoingToStop() override { return Tell("stop"); }

    bool initMode = false;
    StartupType startKind = StartupType::NotFirstStartInSession;
    std::map<std::string, std::function<void()>> on;
    std::mutex mutex;
    std::vector<std::string> told;
};

struct BlTest : vesp::ScheduleTest {
    BlTest() {
        Put<IInitMode>(world);
        Put<IProductRunInfo>(world);
        Put<tuva::IServiceControl>(world);
        Put<ILongRunObserver>(world);
        locator->Add<tuva::IShutdown>(world, 0xBDD5F0E1);
        PutEvents<tuva::ISystemPowerEvents>();
        PutEvents<tuva::IHostTracesEnabledEvent>();
        onMessage = [this](ost::MessageClass, ost::MessageId id) {
            return world->Tell(id == ost::kGoingToStop ? "stop message" : "other message");
        };
        Register(kProductSyncData);
        Register(kBl);
        Listen<IProductReadyEvent, ISetSettingsEvent, IStartupEvent, IInitFinishedEvent,
               IReadyForDelayedStartEvent, IStartupDelayedEvent, IDelayedTasksStartedEvent,
               IProductSettingsChangedEvent, ITracesEnabledEvent, IBeforeGoingToStopEvent,
               IGoingToStopEvent>();
        bl = Get<IBl>();
    }
    template <class... E>
    void Listen() {
        (Subscribe<E>(world.get()), ...);
    }

    ost::error_t Send(ost::MessageId id) { return taskManager->SendMessage(ost::MessageClass::Core, id); }
    void MakeReady() {
        const auto initDone = Get<IObjectInitDone>();
        ASSERT_EQ(initDone->PrepareObjectInitDone(), ost::sOk);
        ASSERT_EQ(initDone->ObjectInitDone({&container(), [](factory_container*) {}}), ost::sOk);
    }
    void StartProduct() {
        MakeReady();
        ASSERT_EQ(Send(ost::kStart), ost::sOk);
        world->Told();
    }
    void StartDelayed() { EXPECT_EQ(Get<IStartDelayedTasksEvent>()->OnStartDelayedTasks(), tuva::sOk); }
    bool MayTasksStart() {
        ost::cProfileBase task;
        task.name = u"Updater";
        const auto hub = Hub<IScheduledStartEvent>();
        return !hub->FirstAnswer(std::logical_not(), &IScheduledStartEvent::OnScheduledStart, task, nullptr);
    }

    const tuva::InterfacePtr<World> world = tuva::Make<World>();
    tuva::InterfacePtr<IBl> bl;
};

TEST_F(BlTest, SendsAllLifecycleEventsInOrder) {
    world->startKind = StartupType::FirstStartAfterReboot;
    MakeReady();
    EXPECT_EQ(Send(ost::kStartupFinished), ost::sOk);  // too early
    EXPECT_EQ(Send(ost::kStart), ost::sOk);
    EXPECT_EQ(Send(ost::kStartupFinished), ost::sOk);
    StartDelayed();
    Settle();
    Fire(&tuva::IHostTracesEnabledEvent::OnTracesEnabled);
    EXPECT_THAT(world->Told(), ElementsAre("ready", "settings 1", "first startup", "init finished",
                                           "ready for delayed", "delayed", "tasks started", "traces"));
    EXPECT_TRUE(bl->IsStartAfterReboot());
    EXPECT_FALSE(bl->IsStopping());
    EXPECT_TRUE(Failed(Send(ost::kStart)));

    const auto initDone = Get<IObjectInitDone>();
    world->on["before stop"] = [] { throw std::runtime_error("a logic failed"); };
    Advance(120s);
    EXPECT_EQ(Send(ost::kStop), ost::sOk);
    EXPECT_THAT(world->Told(),
                ElementsAre("stop pending", "stop message", "before stop", "stop", "clients shut down"));
    EXPECT_TRUE(bl->IsStopping());
    EXPECT_THAT(Traces(), HasSubstr("Not long-living logics released"));

    EXPECT_EQ(Send(ost::kStop), ost::sOk);
    EXPECT_EQ(initDone->Stop(), ost::sOk);
    std::ignore = Send(ost::kStart);
    Fire(&tuva::IHostTracesEnabledEvent::OnTracesEnabled);
    EXPECT_THAT(world->Told(), IsEmpty());
}

TEST_F(BlTest, NotifiesTheHostAfterALongRun) {
    StartProduct();
    Advance(121s);
    EXPECT_EQ(Get<IObjectInitDone>()->Stop(), ost::sOk);
    EXPECT_THAT(world->Told(), ElementsAre("stop pending", "stop message", "before stop", "stop", "long run",
                                           "clients shut down"));
}

TEST_F(BlTest, DelaysTheStartAndRefusesTasksInInitMode) {
    world->initMode = true;
    MakeReady();
    EXPECT_EQ(Send(ost::kStart), ost::eUnspecifiedError);
    EXPECT_THAT(world->Told(), ElementsAre("ready", "settings 1"));
    EXPECT_TRUE(bl->IsInitMode());
    EXPECT_FALSE(MayTasksStart());
    EXPECT_THAT(Traces(), HasSubstr("Not started up yet. Cancel task Updater"));

    world->initMode = false;
    EXPECT_EQ(Send(ost::kStart), ost::sOk);
    EXPECT_THAT(world->Told(), ElementsAre("startup", "init finished"));
    EXPECT_TRUE(MayTasksStart());
}

TEST_F(BlTest, FailsWhenTheKindOfStartIsUnknown) {
    world->startKind = StartupType::Unknown;
    EXPECT_TRUE(Failed(Get<IObjectInitDone>()->PrepareObjectInitDone()));
    EXPECT_THAT(Traces(), HasSubstr("ObjectInitDone failed: "));
}

TEST_F(BlTest, PostponesAnEarlyStopUntilAfterTheStart) {
    ASSERT_EQ(Get<IObjectInitDone>()->PrepareObjectInitDone(), ost::sOk);
    EXPECT_EQ(Send(ost::kStop), ost::sOk);
    EXPECT_THAT(world->Told(), IsEmpty());
    EXPECT_EQ(Send(ost::kStart), ost::sOk);
    EXPECT_THAT(world->Told(), ElementsAre("settings 1", "startup", "init finished", "stop pending",
                                           "stop message", "before stop", "stop", "clients shut down"));
}

TEST_F(BlTest, RunsPersistentTasksAtTheDelayedStart) {
    struct Runner final : host::TaskRunner {
        ost::error_t Run(const ost::Serializable*, std::stop_token) override {
            return ran.set_value(), ost::sOk;
        }
        std::promise<void> ran;
    };
    const auto runner = std::make_shared<Runner>();
    ost::cProfileEx profile;
    profile.name = profile.type = u"guard";
    profile.persistent = profile.cfg.enabled = 1;
    framework->AddRunner("guard", runner);
    framework->AddProfile("Product", profile);
    StartProduct();
    StartDelayed();
    EXPECT_EQ(runner->ran.get_future().wait_for(30s), std::future_status::ready);
}

TEST_F(BlTest, WaitsForARunningDelayedStartBeforeStopping) {
    StartProduct();
    std::promise<void> running, announced;
    world->on["delayed"] = [&] {
        running.set_value();
        announced.get_future().wait();
        std::ignore = world->Tell("delayed ended");
    };
    world->on["stop message"] = [&] { announced.set_value(); };
    StartDelayed();
    running.get_future().wait();
    EXPECT_EQ(Send(ost::kStop), ost::sOk);
    EXPECT_THAT(world->Told(), ElementsAre("delayed", "stop pending", "stop message", "delayed ended",
                                           "before stop", "stop", "clients shut down"));
}

TEST_F(BlTest, ReportsStoppingAtSystemShutdownButNotAtSuspend) {
    StartProduct();
    Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    EXPECT_FALSE(bl->IsStopping());
    Fire(&tuva::ISystemPowerEvents::OnSystemShutdown);
    EXPECT_TRUE(bl->IsStopping());
    StartDelayed();
    Settle();
    EXPECT_THAT(world->Told(), IsEmpty());
}

TEST_F(BlTest, AnnouncesSettingsChangesOnlyAfterTheInitialSettings) {
    const auto settings = Get<IBlSettings>();
    ost::cBLSettings record;
    record.autoStart = 0;
    EXPECT_EQ(settings->SetSettings(record), ost::sOk);
    EXPECT_THAT(world->Told(), IsEmpty());
    EXPECT_EQ(Send(ost::kStart), ost::sOk);
    EXPECT_EQ(world->Told().front(), "settings 0");

    record.autoStart = 1;
    EXPECT_EQ(settings->SetSettings(record), ost::sOk);
    ost::cProfileBase other;
    EXPECT_TRUE(Failed(settings->SetSettings(other)));
    EXPECT_EQ(settings->GetSettings(other), ost::eInvalidArgument);
    EXPECT_THAT(world->Told(), ElementsAre("settings 0 -> 1"));  // no message is sent

    ost::cBLSettingsBase read;
    read.autoStart = 7;
    EXPECT_EQ(settings->GetSettings(read), ost::sOk);
    EXPECT_EQ(read.autoStart, 1u);
}

struct WatchedStopTest : BlTest {
    WatchedStopTest() {
        machine.files().Write(u"C:\\settings.xml", R"(<Settings><HungDetectorUpdatableParams
            ActivityProbability="1" HungDetectTimeoutSec="4"/></Settings>)");
        Put<tuva::IUpdatableSettingsSource>(tuva::Make<host::UpdatableSettingsSource>(u"C:\\settings.xml"));
        machine.processes().OnServiceEnd([this](winapi::DWORD code) { ended.set_value(code); });
        StartProduct();
    }
    void LetSecondsPass(int seconds) {
        for (int i = 0; i < seconds; ++i) {
            machine.clock().AwaitSleepers(2);  // the watcher and the task manager's alarm
            machine.clock().Advance(1s);
        }
    }

    std::promise<winapi::DWORD> ended;
    std::future<winapi::DWORD> exitCode = ended.get_future();
};

TEST_F(WatchedStopTest, TerminatesTheProcessWhenALogicHangs) {
    world->on["stop"] = [this] {
        LetSecondsPass(4);
        exitCode.wait();
        EXPECT_THAT(machine.OpenHandles(), testing::Contains(HasSubstr("HungDetector-F1815F00")));
    };
    EXPECT_EQ(Send(ost::kStop), ost::sOk);
    EXPECT_EQ(exitCode.get(), 0xBAADBABE);
}

TEST_F(WatchedStopTest, CompletesTheStopWhenALogicIsOnlySlow) {
    world->on["stop"] = [this] { LetSecondsPass(3); };
    EXPECT_EQ(Send(ost::kStop), ost::sOk);
    Advance(1h);
    EXPECT_EQ(world->Told().back(), "clients shut down");
    EXPECT_EQ(machine.Calls("TerminateProcess"), 0);
}

}  // namespace
}  // namespace bl::product
