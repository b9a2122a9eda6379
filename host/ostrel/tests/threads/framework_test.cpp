/*
 * Runs the real framework and its task manager on a simulated machine, with a scripted product
 * module and updater. Product, Runner and OnMessage write what happens into one shared Script, and
 * the tests compare the events they take from it with the expected order. Time passes for
 * schedules when a test moves the machine's clock, and Advance waits for the task manager's thread
 * to sleep before and after. Restart builds a new framework on the same machine, so the files
 * survive and show what was stored. Start must come before anything that needs a started product,
 * and drops the events of the startup.
 */
#include <gmock/gmock.h>

#include "host/framework/service_locator.h"
#include "host/ostrel/ostrel.h"
#include "ostrel/network_messages.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "ostrel/records/updater.h"
#include "ostrel/services.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace ost;
using ost::error_t;
using std::chrono::hours;
using std::chrono::minutes;
using std::chrono::seconds;
using testing::ElementsAre;

// Records calls to the module, and sets its answers.
struct Script {
    // Locked because events come from the test, the runner's thread and the task manager's thread.
    void Note(std::string event) {
        std::scoped_lock lock(mutex);
        events.push_back(std::move(event));
    }
    // Also empties the list, so the next expectation covers only what happened since.
    std::vector<std::string> Take() {
        std::scoped_lock lock(mutex);
        return std::exchange(events, {});
    }

    std::mutex mutex;
    std::vector<std::string> events;
    // By default the product allows starts and leaves questions to the clients.
    error_t scheduledStart = sOk, startTask = sOk, question = eNotHandled, start = sOk;
    std::uint32_t plannedRun = 0;  // start time that the product plans for the updater
    // Each hook runs once: it is taken out before it is called, so a hook that triggers the same
    // call again doesn't recurse.
    std::function<void()> whilePlanning, whileSetting, whileAsking;
    cBLSettings settings;
};
// The framework creates Product itself and OnMessage is a plain function, so neither can be handed
// the test's state.
Script* script;

struct Product final : IProductLogic {
    using IProductLogic::IProductLogic;

    // The hook runs before the new settings are assigned. During it, GetSettings still returns the
    // old ones.
    error_t SetSettings(const Serializable& settings) override {
        script->Note("settings");
        if (const auto meanwhile = std::exchange(script->whileSetting, {})) meanwhile();
        return script->settings.Assign(settings, false);
    }
    error_t GetSettings(Serializable& settings) override { return settings.Assign(script->settings, false); }
    // Handles three kinds of record. A schedule receives the planned time and leaves no event, a
    // configuration is noted as "switch" and gets level 2, and other settings are noted as
    // "customise". The number at the end of an event is the reason.
    error_t CustomizeSettings(std::string_view profile, Serializable& settings, std::int32_t,
                              CustomizeReason reason, void*) override {
        if (auto* const schedule = Cast<cTaskSchedule>(&settings)) {
            // Set before the hook, so a slow call returns the time that was planned when it began.
            schedule->firstRunTime = script->plannedRun;
            if (const auto slow = std::exchange(script->whilePlanning, {})) slow();
        } else if (auto* const config = Cast<cCfg>(&settings)) {
            script->Note("switch " + std::string(profile) + " " + std::to_string(config->enabled) + " " +
                         std::to_string(static_cast<int>(reason)));
            config->level = 2;
        } else {
            script->Note("customise " + std::string(profile) + " " +
                         std::to_string(static_cast<int>(reason)));
        }
        return sOk;
    }
    error_t QueryService(std::uint32_t, std::uint32_t, std::string_view, void**) override {
        return eNotHandled;
    }
    // Without a task this is a question for the user. With one, it is a request to start, and the
    // event tells which of the two permissions was asked for.
    error_t AskAction(const cProfile* task, ActionId id, Serializable*, GuiId*, std::uint32_t*) override {
        if (!task) return script->question;
        const bool scheduled = id == ActionId::ScheduledStart;
        script->Note((scheduled ? "may be scheduled " : "may start ") + ToUtf8(task->name));
        return scheduled ? script->scheduledStart : script->startTask;
    }
    error_t FilterTaskMessage(std::uintptr_t, std::uintptr_t, std::uintptr_t, std::uintptr_t,
                              std::uintptr_t) override {
        return sOk;
    }
    error_t GetProperty(PropertyId, Property&) override { return sOk; }
    error_t SetProperty(PropertyId, const Property&) override { return sOk; }
};

// Replaces the updater, and runs until the test ends it.
struct Runner final : TaskRunner {
    // Blocks until Finish or a stop request. A result set before the run begins isn't lost: the
    // wait returns at once. Taking the result out makes the next run block again, and a stop
    // without a result gives eOperationCancelled.
    error_t Run(const Serializable* settings, std::stop_token stop) override {
        script->Note("run " + std::to_string(settings ? settings->GetSize() : 0));
        std::unique_lock lock(mutex);
        changed.wait(lock, stop, [&] { return result.has_value(); });
        return std::exchange(result, {}).value_or(eOperationCancelled);
    }
    void Finish(error_t with) {
        {
            std::scoped_lock lock(mutex);
            result = with;
        }
        changed.notify_all();
    }

    std::mutex mutex;
    std::condition_variable_any changed;
    std::optional<error_t> result;
};

error_t OnMessage(Object&, const Message& message) {
    if (message.messageClass == MessageClass::Core) {
        // The only message whose answer the script chooses; the others are answered with sOk.
        if (message.id == kStart) return script->Note("start"), script->start;
        if (message.id == kStartupFinished) script->Note("started");
        if (message.id == kStop) script->Note("stop");
        if (message.id == kRelease) script->Note("release");
    } else if (message.messageClass == MessageClass::Schedules) {
        script->Note("schedule " + std::to_string(static_cast<std::uint32_t>(message.id)));
    } else if (const auto* const profile = Cast<cProfile>(message.record())) {
        // State changes show the state in hexadecimal, other profile messages show their ID. In
        // the expectations below, 300021 is Starting, 300031 Running, a0 Completed and 94 Stopped.
        const bool state = message.id == kProfileStateChanged;
        std::ostringstream text;
        text << ToUtf8(profile->name) << (state ? " state " : " message ") << std::hex
             << (state ? static_cast<std::uint32_t>(profile->state) : static_cast<std::uint32_t>(message.id));
        script->Note(text.str());
    }
    return sOk;
}

class FrameworkTest : public testing::Test {
protected:
    FrameworkTest() {
        // Must come first, because the framework's objects use the pointer.
        script = &script_;
        Restart();
    }

    // Starts a new service process on the same machine.
    void Restart() {
        // The receiver belongs to the old framework, so it is released first. The machine with its
        // files, the script and the runner are kept.
        receiver_.reset();
        framework_.reset();
        framework_.emplace(OstrelOptions{.locator = locator_.get(), .store = u"C:\\data\\profiles.dat"});
        framework_->AddRunner("updater", runner_);
        // Classes are registered with each new framework, and before StartProduct needs the
        // product's class.
        EXPECT_EQ(Root().RegisterClass({kProductLogicClass, &CreateImplementation<Product, 43>}), sOk);
        EXPECT_EQ(Root().RegisterClass({kReceiverClass, &CreateImplementation<ReceiverObject, 9>}), sOk);
        receiver_ = Receiver(&OnMessage);
        for (const MessageClass each : {MessageClass::Core, MessageClass::Schedules, MessageClass::Profiles})
            EXPECT_EQ(Tm().Subscribe(each, true, *receiver_), sOk);
        framework_->EnableSchedules(true);
    }

    ObjectPtr Receiver(MessageProcedure procedure) {
        ObjectPtr object;
        EXPECT_EQ(Root().CreateObject(kPlainReceiverClass, object), sOk);
        EXPECT_EQ(object->SetProperty(PropertyId::MessageProcedure, procedure), sOk);
        EXPECT_EQ(object->CompleteCreation(), sOk);
        return object;
    }

    void Start() {
        EXPECT_EQ(framework_->StartProduct(this), sOk);
        script_.Take();
    }

    // Returns when everything due has happened, and the task manager's thread sleeps again.
    void Advance(winapi::Ticks100ns by) {
        // If the thread weren't asleep yet, it could begin its wait only after the clock had
        // moved, and would then wait for a later time.
        machine_.clock().AwaitSleepers(1);
        machine_.clock().Advance(by);
        machine_.clock().AwaitSleepers(1);
    }
    // For actions that the host performs immediately, but on its own thread.
    std::vector<std::string> AwaitEvents(std::size_t count) {
        // Moves the clock by a millisecond in each round. It may return more events than
        // requested, and doesn't return if too few occur.
        std::vector<std::string> events;
        while (events.size() < count) {
            Advance(std::chrono::milliseconds(1));
            for (std::string& event : script_.Take()) events.push_back(std::move(event));
        }
        return events;
    }
    // The state changes before the run is removed, and `taskId` becomes -1 with the removal.
    // Waiting for both ensures that the next start doesn't get sFalse. The clock isn't moved.
    void AwaitState(std::string_view profile, TaskState state) {
        cProfileBase task;
        do {
            std::this_thread::yield();
            ASSERT_EQ(Tm().GetProfileInfo(profile, task), sOk);
        } while (task.state != state || task.taskId != -1);
    }

    ost::Root& Root() { return framework_->root(); }
    ITaskManager& Tm() { return framework_->taskManager(); }
    ITaskScheduler& Schedules() { return *Tm().GetService("scheduler"); }

    // The machine is declared first, so it exists before the framework and is destroyed after it.
    // The script and the runner outlive the framework for the same reason.
    winapi::Machine machine_;
    Script script_;
    const tuva::InterfacePtr<tuva::testing::Locator> locator_ = tuva::Make<tuva::testing::Locator>();
    const std::shared_ptr<Runner> runner_ = std::make_shared<Runner>();
    std::optional<OstrelFramework> framework_;
    ObjectPtr receiver_;
};

TEST_F(FrameworkTest, RunsTasksAndKeepsTheirProfilesAfterRestart) {
    Start();
    // The lower-case name finds the same profile, which the second request then reports as already
    // running.
    EXPECT_EQ(Tm().SetProfileState("updater", TaskRequest::StartForUser, nullptr, 0, 0), sOk);
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Start, nullptr, 0, 0), sFalse);
    runner_->Finish(sOk);
    AwaitState("Updater", TaskState::Completed);
    // This order is reliable because the Running state is sent before the runner's thread is
    // created.
    EXPECT_THAT(script_.Take(),
                ElementsAre("may start Updater", "Updater state 300021", "customise Updater 1",
                            "Updater state 300031", "run 128", "Updater state a0"));

    UpdaterTaskSettings settings;
    settings.settings.filters = u"changed";
    EXPECT_EQ(Tm().SetProfileInfo("Updater", settings, nullptr, ITaskManager::kStoreNow), sOk);
    EXPECT_THAT(script_.Take(), ElementsAre("customise Updater 3", "Updater message 1005"));
    EXPECT_EQ(Tm().SetProfileInfo("Updater", settings, nullptr, 0), sOk);
    EXPECT_THAT(script_.Take(), ElementsAre()) << "nothing changed";

    // The new framework has only the file to read from, so the values below prove that they were
    // stored.
    Restart();
    UpdaterTaskSettings read;
    EXPECT_EQ(Tm().GetProfileInfo("Updater", read), sOk);
    EXPECT_EQ(read.settings.filters, u"changed");
    cProfile profile;
    EXPECT_EQ(Tm().GetProfileInfo("Updater", profile), sOk);
    EXPECT_EQ(profile.state, TaskState::Completed);
    EXPECT_NE(profile.lastRunTime, 0);
    EXPECT_EQ(Tm().GetProfileInfo("ids", profile), eNotFound);
}

TEST_F(FrameworkTest, ReportsRefusedFailedAndStoppedTasks) {
    Start();
    // A refused start leaves only the question as an event, without state changes. The start below
    // succeeds, which shows that the refused run was removed.
    script_.startTask = eNotReady;
    EXPECT_EQ(Tm().OpenTask(0, "Updater", 0, nullptr), eNotReady);
    EXPECT_THAT(script_.Take(), ElementsAre("may start Updater"));
    script_.startTask = sOk;

    EXPECT_EQ(Tm().OpenTask(0, "Updater", 0, nullptr), sOk);
    cProfileBase task;
    EXPECT_EQ(Tm().GetProfileInfo("Updater", task), sOk);
    TaskState state{};
    EXPECT_EQ(Tm().GetTaskState(task.taskId, state), sOk);
    EXPECT_EQ(state, TaskState::Running);
    runner_->Finish(eUnspecifiedError);
    AwaitState("Updater", TaskState::Failed);
    // An ID is valid only during its run; the result stays readable in the profile.
    EXPECT_EQ(Tm().GetTaskState(task.taskId, state), eNotFound);
    EXPECT_EQ(Tm().GetProfileInfo("Updater", task), sOk);
    EXPECT_EQ(task.result, Code(eUnspecifiedError));

    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Start, nullptr, 0, 0), sOk);
    // The runner isn't finished by the test, so the stop request ends it. Waiting for the end
    // makes the sFalse of the next request certain.
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Stop, nullptr, 0, winapi::INFINITE), sOk);
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Stop, nullptr, 0, 0), sFalse);
    AwaitState("Updater", TaskState::Stopped);
    // This profile exists, but it isn't persistent and no runner is registered for its type.
    EXPECT_EQ(Tm().SetProfileState("RollbackUpdate", TaskRequest::Start, nullptr, 0, 0), eNotSupported);
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest{3}, nullptr, 0, 0), eInvalidArgument);

    EXPECT_EQ(Tm().EnableProfile("Updater", false, false, nullptr), sOk);
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Start, nullptr, 0, 0), eProhibited);
}

TEST_F(FrameworkTest, RunsPersistentProfilesWhileTheyAreEnabled) {
    Start();
    // Disabled first, so that StartDelayedTasks doesn't start it and the events below come from
    // the two switches alone.
    EXPECT_EQ(Tm().EnableProfile("Protection", false, false, nullptr), sOk);
    EXPECT_EQ(Tm().StartDelayedServices(), sOk);
    EXPECT_EQ(Tm().StartDelayedTasks(), sOk);
    script_.Take();
    EXPECT_EQ(Tm().EnableProfile("Protection", true, false, nullptr), sOk);
    EXPECT_EQ(Tm().EnableProfile("Protection", false, false, nullptr), sOk);
    // There is no "run" event, because this profile has no runner: it counts as running until it
    // is disabled. In both directions, the state messages come before the message about the
    // change.
    EXPECT_THAT(script_.Take(),
                ElementsAre("may start Protection", "Protection state 300021", "Protection state 300031",
                            "Protection message 1004", "Protection state 94", "Protection message 1004"));
}

TEST_F(FrameworkTest, ChangesOnlyTheFieldsSelectedByTheMask) {
    // The mask selects only the account. The other two values differ from the stored ones to show
    // that they are ignored.
    cCfg config(kRunAsMember);
    config.runAs.userName = u"somebody";
    config.enabled = 0;
    config.schedule.type = 6;
    EXPECT_EQ(Tm().SetProfileInfo("Updater", config, nullptr, ITaskManager::kStoreLater), sOk);
    cCfg stored;
    EXPECT_EQ(Tm().GetProfileInfo("Updater", stored), sOk);
    EXPECT_EQ(stored.runAs.userName, u"somebody");
    EXPECT_EQ(stored.enabled, 1);
    EXPECT_EQ(stored.schedule.type, 4);
    // Read at this level, the record has no user name, although the profile itself has one.
    EXPECT_EQ(Tm().ExchangeProfileObject("Updater", -2, false, stored), sOk);
    EXPECT_EQ(stored.runAs.userName, u"");
}

TEST_F(FrameworkTest, ClonesAndDeletesProfiles) {
    cProfile clone;
    // The clone has no name yet, so one is derived from the parent's. The same name given
    // explicitly is refused.
    EXPECT_EQ(Tm().CloneProfile("Updater", clone, 0, nullptr), sOk);
    EXPECT_EQ(clone.name, u"Updater$1");
    clone.name = u"Updater$1";
    EXPECT_EQ(Tm().CloneProfile("Updater", clone, 0, nullptr), eAlreadyExists);
    EXPECT_EQ(Tm().DeleteProfile("Product", nullptr), eProhibited);
    // Deletes the clone along with its parent, but only the parent is reported.
    EXPECT_EQ(Tm().DeleteProfile("Updater", nullptr), sOk);
    EXPECT_EQ(Tm().GetProfileInfo("Updater$1", clone), eNotFound);
    EXPECT_THAT(script_.Take(), ElementsAre("Updater$1 message 1002", "Updater message 1003"));
}

TEST_F(FrameworkTest, ProvidesTheFrameworkThroughServices) {
    const auto locator = tuva::Make<ServiceLocator>();
    framework_->AddServices(*locator);
    ost::Root* root = nullptr;
    EXPECT_EQ(tuva::Get<IOstrelRootProvider>(*locator)->GetRoot(root), tuva::sOk);
    EXPECT_EQ(root, &Root());
    ITaskManager* taskManager = nullptr;
    EXPECT_EQ(tuva::Get<IOstrelTaskManagerProvider>(*locator)->GetTaskManager(taskManager), tuva::sOk);
    EXPECT_EQ(taskManager, &Tm());

    const auto tasks = tuva::Get<IOnDemandTaskManager>(*locator);
    cTaskSchedule schedule;
    schedule.type = 6;
    EXPECT_EQ(tasks->ApplyTaskConfig("Updater", &schedule, nullptr), tuva::sOk);
    EXPECT_EQ(tasks->GetTaskConfig("Updater", schedule), tuva::sOk);
    EXPECT_EQ(schedule.type, 6);
    std::uint32_t id = 0;
    // A name without a profile gives this interface's own error code.
    EXPECT_EQ(tasks->GetTaskId("ids", id), eUnknownTask);
    Start();
    EXPECT_EQ(Tm().OpenTask(0, "Updater", 0, nullptr), sOk);
    // The ID returned here is the one the task manager accepts for the current run.
    EXPECT_EQ(tasks->GetTaskId("Updater", id), tuva::sOk);
    UpdaterTaskSettings settings;
    EXPECT_EQ(Tm().SetTaskInfo(id, settings), sOk);
    locator->Close();
}

// Without `everyMinutes` the schedule fires once and is then removed.
ScheduleSettings After(std::int64_t seconds, std::uint32_t everyMinutes = 0) {
    ScheduleSettings settings;
    settings.firstRunTime = Shift(LocalNow(), seconds);
    settings.repeatMinutes = everyMinutes;
    return settings;
}

TEST_F(FrameworkTest, FiresSchedulesInChronologicalOrder) {
    // The schedule that is due later is added first, so the order of firing can't come from the
    // order of adding.
    EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 1, After(7200)), sOk);
    EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 2, After(60, 30)), sOk);
    Start();
    Advance(seconds(59));
    EXPECT_THAT(script_.Take(), ElementsAre());
    Advance(seconds(1));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 2"));
    // Schedule 2 was due six times, from minute 31 to minute 181, but missed repetitions are
    // combined into one. It comes first, since minute 31 is before the two hours of schedule 1.
    Advance(hours(3));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 2", "schedule 1"));
    EXPECT_EQ(Schedules().Get(MessageClass::Schedules, 1, nullptr), eNotFound);

    Schedules().SetEnabled(false);
    Advance(hours(1));
    EXPECT_THAT(script_.Take(), ElementsAre());
    // What became due while schedules were disabled is made up for once, on the task manager's
    // thread.
    Schedules().SetEnabled(true);
    EXPECT_THAT(AwaitEvents(1), ElementsAre("schedule 2"));
    EXPECT_EQ(Schedules().Delete(MessageClass::Schedules, 2), sOk);
    EXPECT_EQ(Schedules().Delete(MessageClass::Schedules, 2), eNotFound);
}

TEST_F(FrameworkTest, KeepsWaitingTimesWhenTheClockIsSetBack) {
    Start();
    // A short and a very long way back. In the second round, Set replaces the schedules left by
    // the first.
    for (const auto ahead : {hours(3), hours(24 * 365)}) {
        const std::uint64_t now = machine_.clock().Now();
        EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 1, After(60, 60)), sOk);
        Advance(ahead);
        EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));
        EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 2, After(7200)), sOk);
        // In the first round, schedule 2 is due five hours after `now`. Compared with the new
        // clock alone it would wait five hours, but it must fire after the two it was given.
        machine_.clock().SetTime(now);
        Advance(hours(1));
        EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));
        Advance(hours(1));
        EXPECT_THAT(script_.Take(), ElementsAre("schedule 1", "schedule 2"));
    }
}

TEST_F(FrameworkTest, StartsDelayedTasksOnTimeWhenTheClockIsSetBack) {
    Start();
    // The delay is measured by uptime, so moving the clock back a day must not extend it.
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Start, nullptr, 60, 0), sOk);
    const winapi::Ticks100ns day = hours(24);
    machine_.clock().SetTime(machine_.clock().Now() - day.count());
    Advance(seconds(59));
    EXPECT_THAT(script_.Take(), ElementsAre());
    Advance(seconds(1));
    // The task goes on after this event, so other events may already be there.
    EXPECT_THAT(script_.Take(), testing::Contains("may start Updater"));
}

TEST_F(FrameworkTest, RetriesStoringAfterAFailure) {
    const std::u16string file = u"C:\\data\\profiles.dat";
    // The failure concerns only writes to the profiles' file.
    machine_.Fail("WriteFile", {.error = 112, .about = "profiles.dat"});
    EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 1, After(7200)), sOk);
    // Waits until the first attempt to store has been made, so the check below doesn't merely come
    // too early.
    framework_->AwaitDue();
    ASSERT_FALSE(machine_.files().Exists(file));
    // As long as the pause before the next attempt. The product isn't started here; storing
    // doesn't depend on that.
    Advance(minutes(1));
    EXPECT_TRUE(machine_.files().Exists(file));
}

TEST_F(FrameworkTest, KeepsSchedulesThatWaitForTheInternetAfterRestart) {
    ScheduleSettings settings = After(60);
    settings.waitForInternet = 1;
    ScheduleParameters parameters;
    parameters.data = {1, 2};
    EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 5, settings, &parameters, u"news"), sOk);
    // The thread sleeps again only after it has stored the new schedule, so the restart can't
    // overtake the write.
    machine_.clock().AwaitSleepers(1);
    Restart();
    MessageClass messageClass{};
    std::uint32_t id = 0;
    // A zero class and ID begin the enumeration. The second call finds nothing, so exactly one
    // schedule was restored.
    EXPECT_EQ(Schedules().Next(messageClass, id, settings), sOk);
    EXPECT_EQ(settings.name, u"news");
    EXPECT_EQ(Schedules().Next(messageClass, id, settings), eNotFound);
    // Emptied so that the size below can come only from the stored parameters.
    parameters.data.clear();
    EXPECT_EQ(Schedules().GetParameters(MessageClass::Schedules, 5, parameters), sOk);
    EXPECT_EQ(parameters.data.size(), 2);

    Start();
    EXPECT_EQ(framework_->taskManager().SendMessage(MessageClass::Network, kInternetLost), sOk);
    // Long past the due time, yet the schedule must wait for the connection and then fire without
    // a new due time.
    Advance(hours(1));
    EXPECT_THAT(script_.Take(), ElementsAre());
    EXPECT_EQ(framework_->taskManager().SendMessage(MessageClass::Network, kInternetDetected), sOk);
    EXPECT_THAT(AwaitEvents(1), ElementsAre("schedule 5"));
}

TEST_F(FrameworkTest, FiresDailySchedulesAtTheSameHourAfterClockChanges) {
    // One hour ahead of UTC, and two in summer. Day 5 stands for the last such weekday of the
    // month, so summer time begins on the 29th of March 2026.
    machine_.clock().SetZone({.Bias = -60,
                              .StandardDate = {.wMonth = 10, .wDay = 5, .wHour = 3},
                              .DaylightDate = {.wMonth = 3, .wDay = 5, .wHour = 2},
                              .DaylightBias = -60});
    machine_.clock().SetTime({.wYear = 2026, .wMonth = 3, .wDay = 28, .wHour = 8, .wMinute = 59});
    ScheduleSettings settings;
    settings.firstRunTime = Shift(LocalNow(), 60);  // 10 a.m.
    settings.periodDays = 1;
    EXPECT_EQ(Schedules().Set(MessageClass::Schedules, 1, settings), sOk);
    Start();
    Advance(minutes(1));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));
    // The clocks go forward that night, so the next 10 a.m. is 23 hours away instead of 24.
    Advance(hours(22));
    EXPECT_THAT(script_.Take(), ElementsAre());
    Advance(hours(1));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));

    machine_.clock().SetZone({.Bias = 180});  // 5 a.m. in this zone
    // 10 a.m. of the same date comes again after 5 hours, but that day has had its run. The next
    // is due after 5 + 24 = 29 hours.
    Advance(hours(28));
    EXPECT_THAT(script_.Take(), ElementsAre());
    Advance(hours(1));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));

    const std::uint64_t ten = machine_.clock().Now();
    // Passes one due time by two hours. After the clock returns to 10 a.m. of the previous day,
    // the next run is again a full 24 hours away.
    Advance(hours(26));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));
    machine_.clock().SetTime(ten);
    Advance(hours(23));
    EXPECT_THAT(script_.Take(), ElementsAre());
    Advance(hours(1));
    EXPECT_THAT(script_.Take(), ElementsAre("schedule 1"));
}

TEST_F(FrameworkTest, RunsTheUpdaterWhenTheProductPlannedIt) {
    script_.plannedRun = static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds()) + 600;
    script_.scheduledStart = eOperationCancelled;
    Start();
    Advance(minutes(10));
    // The refusal of the scheduled start ends the matter: the second permission isn't asked for.
    EXPECT_THAT(script_.Take(), ElementsAre("may be scheduled Updater"));
    script_.scheduledStart = sOk;
    // The planned time has passed, so the pause of 60 seconds after the refused attempt decides
    // when the next one comes.
    Advance(minutes(1));
    // Otherwise the end of this run would plan another one.
    script_.plannedRun = 0;
    runner_->Finish(sOk);
    AwaitState("Updater", TaskState::Completed);
    EXPECT_THAT(script_.Take(), testing::Contains("Updater state a0"));
}

TEST_F(FrameworkTest, UsesTheNewestPlanAndPausesBetweenRuns) {
    const auto now = static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds());
    // Read with this record type, the profile returns the schedule that is armed for it.
    const auto dueIn = [&] {
        ScheduleSettings armed;
        EXPECT_EQ(Tm().GetProfileInfo("Updater", armed), sOk);
        return SecondsBetween(LocalNow(), armed.nextRunTime);
    };
    script_.plannedRun = now + 600;
    // Runs inside the first planning, after that has received 600. The change of the profile plans
    // again and completes with 900, so the outer plan is outdated when it continues and must not
    // replace the newer one.
    script_.whilePlanning = [&] {
        script_.plannedRun = now + 900;
        cTaskSchedule schedule;
        schedule.mode = ScheduleMode::Automatic;
        EXPECT_EQ(Tm().SetProfileInfo("Updater", schedule, nullptr, 0), sOk);
    };
    Start();
    EXPECT_EQ(dueIn(), 900);

    script_.plannedRun = now;
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Start, nullptr, 0, 0), sOk);
    // Waiting for the end is enough, because the next run is planned before the event is set. The
    // planned time isn't later than now, so exactly the pause remains.
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Stop, nullptr, 0, ~0u), sOk);
    EXPECT_EQ(dueIn(), 60);
}

TEST_F(FrameworkTest, RetriesPlanningWhenTimeConversionFails) {
    Start();
    EXPECT_EQ(Tm().SetProfileState("Updater", TaskRequest::Start, nullptr, 0, 0), sOk);
    script_.plannedRun = static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds()) + 600;
    // Set only after the task has started, and often enough that each conversion at the end of the
    // run fails. The run must still end and release its ID.
    machine_.Fail("FileTimeToSystemTime", {.error = 87, .times = 1'000'000'000});
    runner_->Finish(sOk);
    AwaitState("Updater", TaskState::Completed);
    winapi::ForgetFaults();
    ScheduleSettings armed;
    EXPECT_EQ(Tm().GetProfileInfo("Updater", armed), eNotFound);
    // The retry comes a minute later and succeeds, now that the fault is gone.
    Advance(minutes(1));
    EXPECT_EQ(Tm().GetProfileInfo("Updater", armed), sOk);
}

TEST_F(FrameworkTest, WaitsForCallsToTheProductWhenStopping) {
    // Moves the clock directly, since Advance would wait for a thread that the product is holding.
    const auto bySchedule = [&] { machine_.clock().Advance(minutes(10)); };
    const auto byClient = [&] {
        cTaskSchedule schedule;
        schedule.mode = ScheduleMode::Automatic;
        std::ignore = Tm().SetProfileInfo("Updater", schedule, nullptr, 0);
    };
    script_.scheduledStart = eNotReady;  // a refused start plans the next run immediately
    // The product is called on the task manager's thread in the first round and on the client's in
    // the second. Stopping must wait for both.
    for (const std::function<void()>& ask : {std::function<void()>(bySchedule), {byClient}}) {
        script_.plannedRun = static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds()) + 600;
        Start();
        std::promise<void> inside, leave;
        // Set after Start, so it catches the call made by `ask` and not the planning at startup.
        script_.whilePlanning = [&] {
            inside.set_value();
            leave.get_future().wait();
        };
        // Makes sure that the thread has begun its wait before the clock is moved in the first
        // round.
        machine_.clock().AwaitSleepers(1);
        const auto asked = std::async(std::launch::async, ask);
        inside.get_future().wait();
        const auto stopped = std::async(std::launch::async, [&] { framework_->StopProduct(); });
        // The call is still inside the product, so the stop must not have finished. It may only do
        // so once `leave` is set.
        EXPECT_EQ(stopped.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
        leave.set_value();
        stopped.wait();
        asked.wait();
        // A stopped task manager accepts no new tasks, so the second round needs a new framework.
        Restart();
    }
}

TEST_F(FrameworkTest, CustomizesTheConfigurationWhenAClientTogglesAProfile) {
    Start();
    const ObjectPtr client = Receiver(&OnMessage);
    EXPECT_EQ(Tm().EnableProfile("Protection", false, false, client.get()), sOk);
    // Repeats the previous request. Nothing changes, so it adds no event.
    EXPECT_EQ(Tm().EnableProfile("Protection", false, false, client.get()), sOk);
    cCfg config;
    EXPECT_EQ(Tm().GetProfileInfo("Protection", config), sOk);
    EXPECT_EQ(config.level, 2);  // changed by the product
    config.enabled = 1;
    config.overrideMask = kSwitchAndLevel;
    // Switching through the configuration consults the product just like EnableProfile. No state
    // messages follow, because the delayed tasks haven't been started.
    EXPECT_EQ(Tm().SetProfileInfo("Protection", config, client.get(), 0), sOk);
    EXPECT_THAT(script_.Take(), ElementsAre("switch Protection 0 3", "Protection message 1004",
                                            "switch Protection 1 3", "Protection message 1004"));
}

TEST_F(FrameworkTest, ContinuesTheFirstRunAfterInitialization) {
    cBLSettings settings;
    EXPECT_EQ(Tm().GetProfileInfo("Product", settings), sOk);
    EXPECT_EQ(settings.InitMode, 1);
    script_.start = eUnspecifiedError;
    // The product reports that it will continue later, so "started" must not appear yet.
    EXPECT_EQ(framework_->StartProduct(this), sFalse);
    EXPECT_THAT(script_.Take(), ElementsAre("settings", "start"));
    script_.start = sOk;
    // The product changes its own settings. The two notifications below reach the task manager
    // through the root and directly.
    script_.settings.InitMode = 0;
    EXPECT_EQ(Root().SendMessage(MessageClass::Settings, kSettingsChanged), sOk);
    EXPECT_EQ(Tm().SendMessage(MessageClass::Settings, kSettingsChanged), sOk);
    EXPECT_EQ(Tm().Initialize(0x1521), sOk);
    // The second start happens on another thread, so the events have to be awaited.
    EXPECT_THAT(AwaitEvents(2), ElementsAre("start", "started"));
    EXPECT_EQ(Tm().GetProfileInfo("Product", settings), sOk);
    EXPECT_EQ(settings.InitMode, 0);

    EXPECT_EQ(Tm().OpenTask(0, "Updater", 0, nullptr), sOk);
    script_.Take();
    framework_->StopProduct();
    auto events = script_.Take();
    // The runner's thread may write this before or after the list was emptied above, so its
    // presence isn't checked.
    std::erase(events, "run 128");
    EXPECT_THAT(events, ElementsAre("stop", "Updater state 94", "release"));
    EXPECT_EQ(Tm().OpenTask(0, "Updater", 0, nullptr), eNotReady);
}

TEST_F(FrameworkTest, KeepsNewSettingsWhenTheProductReportsOldOnes) {
    Start();
    cBLSettings settings;
    EXPECT_EQ(Tm().GetProfileInfo("Product", settings), sOk);
    settings.InitMode = 5;
    // The product reports a change while it still holds the old settings. Taking them over at that
    // moment would replace the value 5 that is just being set.
    script_.whileSetting = [&] {
        EXPECT_EQ(Tm().SendMessage(MessageClass::Settings, kSettingsChanged), sOk);
    };
    EXPECT_EQ(Tm().SetProfileInfo("Product", settings, nullptr, ITaskManager::kStoreNow), sOk);
    // Reading after a restart shows that the old value didn't reach the file either.
    Restart();
    EXPECT_EQ(Tm().GetProfileInfo("Product", settings), sOk);
    EXPECT_EQ(settings.InitMode, 5);
}

TEST_F(FrameworkTest, SendsQuestionsToClientsUnlessTheProductAnswers) {
    Start();
    const ObjectPtr client = Receiver([](Object&, const Message& message) {
        Cast<UserQuestion>(message.record())->answer = 1;
        if (const auto meanwhile = std::exchange(script->whileAsking, {})) meanwhile();
        return sDecided;
    });
    EXPECT_EQ(client->SetProperty(PropertyId::SessionId, std::uint64_t{2}), sOk);
    EXPECT_EQ(Tm().Subscribe(MessageClass::Questions, true, *client), sOk);
    UserQuestion question;
    // The product doesn't handle the question, so it goes to the client, whose answer comes back
    // in the same record.
    EXPECT_EQ(Tm().AskAction(0, ActionId{0x130314}, &question), sDecided);
    EXPECT_EQ(question.answer, 1);
    // Any other answer of the product is final, and the client isn't asked.
    script_.question = eProhibited;
    EXPECT_EQ(Tm().AskAction(0, ActionId{0x130314}, &question), eProhibited);
    script_.question = eNotHandled;
    // The stop runs inside the client's answer, on the path of the question itself. If it waited
    // for that question, neither could finish.
    script_.whileAsking = [&] { framework_->StopProduct(); };  // must not wait for the user
    EXPECT_EQ(Tm().AskAction(0, ActionId{0x130314}, &question), sDecided);
    EXPECT_EQ(Tm().Unsubscribe(MessageClass::Questions, *client), sOk);
    // With no subscriber left, the product's answer is returned unchanged.
    EXPECT_EQ(Tm().AskAction(0, ActionId{0x130314}, &question), eNotHandled);
}

}  // namespace
}  // namespace host
