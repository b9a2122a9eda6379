#include "bl/updater/update_state.h"

#include "bl/core/lifecycle.h"
#include "bl/notifications/settings_by_ui.h"
#include "bl/updater/update_categories.h"
#include "tests/update_fixture.h"

namespace bl::updater {
namespace {

constexpr char kNeeded[] = "SomeBasesNeedUpdate";

struct FakeCategories final
    : tuva::Implements<IUpdateCategoriesProvider, IUpdatingCategories, IUpdateStateChangedEvent> {
    result_t GetCategories(categories_suite suite, UpdateCategories& categories) override {
        EXPECT_EQ(suite, categories_suite::Used);
        return categories = used, result;
    }
    result_t GetExpandedCategories(categories_suite, UpdateCategories&) override { return tuva::eUnexpected; }
    result_t CheckComponent(std::u16string_view) override { return tuva::eUnexpected; }
    UpdateCategories GetUpdatingCategories() override { return updating; }
    result_t OnUpdateStateChanged() override { return ++changes, tuva::sOk; }

    UpdateCategories used{u"A", u"B"}, updating{u"B", u"A"};
    result_t result = tuva::sOk;
    std::atomic<int> changes = 0;
};

struct UpdateStateTest : UpdateFixture {
    UpdateStateTest() {
        Put<IUpdateCategoriesProvider>(categories);
        Put<IUpdatingCategories>(categories);
        Put<IUpdateController>(controller);
        Register(kUpdateState);
    }

    void Switch(std::string_view profile, bool before = false, bool now = true) {
        ost::cCfg from, to;
        from.enabled = before, to.enabled = now;
        Fire(&ISettingsChangedByUIAsyncEvent::OnSettingsChangedByUIAsync, profile, from, to);
    }
    // Lets the timers' delays pass, and returns whether the updater was started.
    bool StartsUpdater() {
        Advance(5s);
        Advance(20s - 1ms);
        EXPECT_EQ(controller->starts, 0);
        Advance(1ms);
        return controller->starts.exchange(0) == 1;
    }

    const tuva::InterfacePtr<FakeCategories> categories = tuva::Make<FakeCategories>();
    const tuva::InterfacePtr<FakeController> controller = tuva::Make<FakeController>();
};

TEST_F(UpdateStateTest, RemembersAFailedRunAndNotifiesTheUser) {
    Subscribe<IUpdateStateChangedEvent>(categories.get());
    EXPECT_EQ(Get<IUpdateState>()->GetLastUpdateTime(), DateTime::Invalid());
    Notify(Task(TaskState::Starting));
    EXPECT_TRUE(Get<IUpdateState>()->IsUpdateRunning());
    Notify(Task(TaskState::Failed));
    EXPECT_FALSE(Get<IUpdateState>()->IsUpdateRunning());
    EXPECT_TRUE(IsRaised(kNeeded));
    EXPECT_EQ(categories->changes, 1);
    Restart();
    EXPECT_TRUE(Get<IUpdateState>()->IsLastUpdateFailed());
    EXPECT_EQ(Stored<DateTime>("UpdateState", "LastUpdate"), DateTime::Now());
    EXPECT_EQ(Stored<bool>("UpdateState", "LastUpdateFailed"), true);
    EXPECT_EQ(Stored<tuva::string16_t>("UpdateState", "UpToDateCategories"), std::nullopt);

    Notify(Rollback(TaskState::Starting));
    Notify(Rollback(TaskState::Stopped));
    EXPECT_FALSE(IsRaised(kNeeded) || Get<IUpdateState>()->IsLastUpdateFailed());
    EXPECT_EQ(Stored<tuva::string16_t>("UpdateState", "UpToDateCategories"), u"A;B");
    Advance(1min);
    EXPECT_EQ(controller->starts, 0);
}

TEST_F(UpdateStateTest, IgnoresOtherTasks) {
    std::vector tasks(3, Task(TaskState::Completed));
    tasks[0].temporary = 1, tasks[1].name = u"Protection", tasks[2].type = u"Updater";
    for (const auto& task : tasks) Notify(task);
    stopping = true;
    Notify(Task(TaskState::Completed));
    EXPECT_EQ(Get<IUpdateState>()->GetLastUpdateTime(), DateTime::Invalid());
}

TEST_F(UpdateStateTest, RunsAgainForMissedCategoriesWhenUpdatesAreAutomatic) {
    categories->updating = {u"A"};
    Notify(Task(TaskState::Completed));
    Advance(20s);
    EXPECT_EQ(controller->starts, 1);
    EXPECT_FALSE(IsRaised(kNeeded));

    SetMode(ost::ScheduleMode::ByTime);
    Notify(Task(TaskState::Completed));
    Advance(20s);
    EXPECT_EQ(controller->starts, 1);
    EXPECT_TRUE(IsRaised(kNeeded));
}

TEST_F(UpdateStateTest, UpdatesMissingCategoriesWhenAProfileIsEnabled) {
    Store("UpdateState", "UpToDateCategories", tuva::string16_t(u";B;;A;"));
    Switch("Scan");
    EXPECT_FALSE(StartsUpdater());
    EXPECT_THAT(Traces(), HasSubstr("are up-to-date - no update needed"));

    categories->used.push_back(u"C");
    Switch("Protection"), Switch("Scan", true, true), Switch("Scan", true, false);
    EXPECT_FALSE(StartsUpdater());
    Switch("Scan");
    EXPECT_TRUE(StartsUpdater());

    Get<IUpdateState>()->SetUpdateRunning(true);
    Switch("Scan");
    EXPECT_FALSE(StartsUpdater() || IsRaised(kNeeded));
    Get<IUpdateState>()->SetUpdateRunning(false);
    SetMode(ost::ScheduleMode::ByHand);
    Switch("Scan");
    EXPECT_FALSE(StartsUpdater());
    EXPECT_TRUE(IsRaised(kNeeded));
}

TEST_F(UpdateStateTest, StartsNoUpdateWhenCategoriesAreUnknown) {
    categories->result = tuva::eNotReady;
    Notify(Task(TaskState::Failed));
    Switch("Scan");
    EXPECT_FALSE(StartsUpdater() || IsRaised(kNeeded));
    EXPECT_THAT(Traces(), AllOf(HasSubstr("GetCategories"), Not(HasSubstr("up-to-date"))));
}

TEST_F(UpdateStateTest, ProcessesRunEventsInOrderAndStopsItsTimers) {
    categories->used.push_back(u"C");
    std::jthread user([&] {
        for (int i = 0; i < 20; ++i) Switch("Scan"), machine.clock().Advance(5s);
    });
    for (int i = 0; i < 20; ++i)
        for (const TaskState state : {TaskState::Starting, TaskState::Running, TaskState::Completed})
            Fire(&ITaskStateChangedEvent::OnTaskStateChanged, Task(state));
    Fire(&IGoingToStopEvent::OnGoingToStop);
    user.join();
    Settle();
    EXPECT_FALSE(Get<IUpdateState>()->IsUpdateRunning());
    controller->starts = 0;
    Switch("Scan");
    EXPECT_FALSE(StartsUpdater());
}

}  // namespace
}  // namespace bl::updater
