/*
 * Checks how resource-saving modes refuse task starts, stop running tasks and start them again.
 * Each mode has rules that match tasks, with selectors for what the rule affects, and a reason
 * that is returned to whoever is refused. Some tests ask the start events directly, as a task
 * manager would, while others run tasks and watch their state. The last one drives a mode through
 * the system's power events.
 */
#include "bl/notifications/task_saving.h"

#include "bl/core/tm_events.h"
#include "testing/schedule_test.h"
#include "tuva/host/power.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kPauseTasksInHibernation, kResourceSavingTaskManager;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using tuva::result_t;

// The reasons differ, so a result also tells which mode has refused.
constexpr result_t kStandby = tuva::Result(0xA1910008), kPaid = tuva::Result(0xA1910009);

struct TaskSavingTest : vesp::ScheduleTest {
    // Collects the types of the tasks whose start was refused, one entry for each refusal.
    struct Listener final : tuva::Implements<ITaskSuppressedEvent> {
        result_t OnTaskSuppressed(std::string_view type) override {
            return types.emplace_back(type), tuva::sOk;
        }
        std::vector<std::string> types;
    };

    TaskSavingTest() {
        PutEvents<tuva::ISystemPowerEvents>();
        Register(kResourceSavingTaskManager);
        Register(kPauseTasksInHibernation);
        Subscribe<ITaskSuppressedEvent>(listener.get());
        saving = Get<IResourceSavingTaskManager>();
    }
    // Lets pending work finish while the listener and the manager still exist, because members are
    // destroyed only after this body has run.
    ~TaskSavingTest() override { Settle(); }

    static ost::cProfileEx Task(std::string_view name, std::string_view type) {
        ost::cProfileEx task;
        task.name = ost::String(name);
        task.type = ost::String(type);
        task.persistent = task.cfg.enabled = 1;  // runs until it is stopped
        return task;
    }
    // The profile has to be added first, since the start request refers to it by name.
    void Start(std::string_view name, std::string_view type) {
        framework->AddProfile("Product", Task(name, type));
        EXPECT_EQ(taskManager->SetProfileState(name, ost::TaskRequest::Start, nullptr, 0, 0), ost::sOk);
    }
    // Works only for profiles that have been added. Any state other than Running counts as not
    // running.
    bool Runs(std::string_view name) {
        Settle();
        ost::cProfile task;
        EXPECT_EQ(taskManager->GetProfileInfo(name, task), ost::sOk);
        return task.state == ost::TaskState::Running;
    }
    // SetModeRules replaces the mode's earlier rules, so the tests can call this again for a mode
    // that is already enabled.
    void Enable(const char* mode, const TaskRule& rule, result_t reason) {
        EXPECT_EQ(saving->SetModeRules(mode, {rule}, reason), tuva::sOk);
        EXPECT_EQ(saving->EnableMode(mode), tuva::sOk);
    }
    // The predicate accepts any result, so this is the answer of the first subscriber, success or
    // not. Dereferencing it requires that there is one.
    result_t AskToStart(std::string_view type, bool scheduled) {
        ost::cTaskStartInfo start;
        start.scheduled = scheduled;
        return *Hub<ITaskStartingEvent>()->FirstAnswer(
            [](result_t) { return true; }, &ITaskStartingEvent::OnTaskStarting, Task("Name", type), &start);
    }
    // Searches for a subscriber that answers no. If none does, the task may be scheduled.
    bool MayBeScheduled(std::string_view type) {
        return !Hub<IScheduledStartEvent>()->FirstAnswer(
            std::logical_not(), &IScheduledStartEvent::OnScheduledStart, Task("Name", type), nullptr);
    }

    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
    tuva::InterfacePtr<IResourceSavingTaskManager> saving;
};

TEST_F(TaskSavingTest, RefusesStartsAccordingToTheSelectors) {
    // Selector 2 refuses starts on demand and 4 refuses scheduled ones. Selector 1 refuses
    // neither, as it concerns tasks that already run, and 7 combines all three.
    const struct {
        std::uint32_t selectors;
        result_t demanded, scheduled;
    } cases[] = {{1, tuva::sOk, tuva::sOk}, {2, kPaid, tuva::sOk}, {4, tuva::sOk, kPaid}, {7, kPaid, kPaid}};
    for (const auto& [selectors, demanded, scheduled] : cases) {
        SCOPED_TRACE(selectors);
        Enable("Paid", {"scan", 3, selectors}, kPaid);
        EXPECT_EQ(AskToStart("scan", false), demanded);
        EXPECT_EQ(AskToStart("scan", true), scheduled);
        EXPECT_EQ(MayBeScheduled("scan"), scheduled == tuva::sOk);
        EXPECT_EQ(AskToStart("other", false), tuva::sOk);
        // A refused schedule is reported twice, by AskToStart and by MayBeScheduled. Selectors 7
        // thus give 1 + 2 = 3 entries, 4 gives 2, 2 gives 1 and 1 gives none.
        const std::size_t refusals = Failed(demanded) + 2 * Failed(scheduled);
        EXPECT_EQ(std::exchange(listener->types, {}), std::vector<std::string>(refusals, "scan"));
    }
    EXPECT_EQ(saving->DisableMode("Paid"), tuva::sOk);
    EXPECT_EQ(AskToStart("scan", false), tuva::sOk);
}

TEST_F(TaskSavingTest, MatchesProfileNamesOnlyInRulesThatStopTasks) {
    // The first rule names the task's type and the second its profile name. Standby has all
    // selectors, yet its name matches only for selector 1, so asking for 2 finds just Paid. Asking
    // for 3 finds both, because one common selector is enough.
    Enable("Paid", {"scan", 3, 6}, kPaid);
    Enable("Standby", {"Quick", 3, 7}, kStandby);
    const auto suppressing = [&](std::uint32_t selectors) {
        std::map<tuva::string8_t, result_t> modes;
        EXPECT_EQ(saving->GetSuppressingModes(selectors, "scan", "Quick", modes), tuva::sOk);
        return modes;
    };
    EXPECT_THAT(suppressing(1), ElementsAre(Pair("Standby", kStandby)));
    EXPECT_THAT(suppressing(2), ElementsAre(Pair("Paid", kPaid)));
    EXPECT_EQ(suppressing(3).size(), 2);
}

TEST_F(TaskSavingTest, RestartsStoppedTasksWhenNoModeSuppressesThem) {
    Start("Quick", "scan");
    Start("Guard", "guard");
    // This task is never started, so the end of the modes must not start it either.
    framework->AddProfile("Product", Task("Full", "scan"));
    Enable("Standby", {"scan", 3, 1}, kStandby);
    Enable("Paid", {"scan", 3, 1}, kPaid);
    EXPECT_FALSE(Runs("Quick"));
    EXPECT_TRUE(Runs("Guard"));

    EXPECT_EQ(saving->DisableMode("Standby"), tuva::sOk);
    // Paid still suppresses the type, so the end of one mode isn't enough.
    EXPECT_FALSE(Runs("Quick"));
    // New rules for an enabled mode apply at once: they free the scan tasks and stop the guard.
    EXPECT_EQ(saving->SetModeRules("Paid", {{"guard", 3, 1}}, kPaid), tuva::sOk);
    EXPECT_TRUE(Runs("Quick"));
    EXPECT_FALSE(Runs("Guard"));
    EXPECT_FALSE(Runs("Full"));  // wasn't running before
}

TEST_F(TaskSavingTest, StopsTasksWhileTheMachineSleeps) {
    Start("Quick", "scan");
    EXPECT_EQ(Get<IPauseTasksInHibernation>()->SetTasks({{"scan", 3, 1}}), tuva::sOk);
    // Only suspending pauses tasks. A shutdown event leaves them running.
    Fire(&tuva::ISystemPowerEvents::OnSystemShutdown);
    EXPECT_TRUE(Runs("Quick"));
    Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
    EXPECT_FALSE(Runs("Quick"));
    // The pause is itself a mode of the resource-saving manager, which is why the fixture
    // registers both logics.
    EXPECT_THAT(Traces(), testing::HasSubstr("Mode PauseTasksInHibernation has been enabled"));
    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    EXPECT_TRUE(Runs("Quick"));
    // Stopping a running task isn't reported as suppressed, unlike a refused start.
    EXPECT_THAT(listener->types, IsEmpty());
}

}  // namespace
}  // namespace bl::notifications
