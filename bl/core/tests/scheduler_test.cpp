#include "bl/core/lifecycle.h"
#include "testing/schedule_test.h"

namespace product_platform {
namespace {

using namespace std::chrono_literals;
using ost::MessageClass;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct Listener final : tuva::Implements<IScheduledEvent> {
    tuva::result_t OnScheduledEvent(std::uint32_t id) override {
        ids.push_back(id);
        if (action) action();
        return tuva::sOk;
    }
    std::vector<std::uint32_t> ids;
    std::function<void()> action;
};

struct SchedulerTest : vesp::ScheduleTest {
    SchedulerTest() { Subscribe<IScheduledEvent>(listener.get()); }

    void Restart() override {
        ScheduleTest::Restart();
        Subscribe<IScheduledEvent>(listener.get());
    }
    tuva::InterfacePtr<IScheduler> Scheduler() { return Get<IScheduler>(); }
    void Add(const Schedule& schedule) { EXPECT_EQ(Scheduler()->Add(schedule), tuva::sOk); }
    std::vector<std::uint32_t> FiredWithin(winapi::Ticks100ns time) {
        Advance(time);
        return std::exchange(listener->ids, {});
    }
    ost::ITaskScheduler& Host() { return *taskManager->GetService("scheduler"); }

    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST(Schedule, RoundsItsPeriodUpToMinutes) {
    const std::pair<Schedule::Duration, std::uint32_t> cases[] = {
        {0s, 0}, {Schedule::Duration(1), 1}, {60s, 1}, {61s, 2}, {24h, 1440}};
    for (const auto& [period, minutes] : cases)
        EXPECT_EQ(Schedule(1, "").Every(period).settings().repeatMinutes, minutes);
}

TEST_F(SchedulerTest, FiresOnceAfterSeveralMissedRuns) {
    Add(Schedule(1, "Once").OnceAfter(90s));
    Add(Schedule(2, "Daily").StartAfter(1min).Every(24h));
    EXPECT_THAT(FiredWithin(59s), ElementsAre());
    EXPECT_THAT(FiredWithin(31s), ElementsAre(2, 1));
    EXPECT_FALSE(Scheduler()->Exists(1));
    EXPECT_THAT(FiredWithin(10 * 24h), ElementsAre(2));
    EXPECT_EQ(DueIn(2), 24h - 30s);

    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(3 * 24h).count());
    Settle();
    EXPECT_EQ(DueIn(2), 24h - 30s);  // keeps the remaining time, not the date
    EXPECT_THAT(FiredWithin(24h), ElementsAre(2));
}

TEST_F(SchedulerTest, FiresAPastStartAtOnceUnlessItsPeriodMovesIt) {
    Add(Schedule(1, "Once").OnceAfter(-90min));
    Add(Schedule(2, "Hourly").StartAfter(-90min).RepeatEverySeconds(1h).Every(60s));
    Add(Schedule(3, "Daily from now").StartAfter(-1ms).Every(24h));
    EXPECT_THAT(FiredWithin(0s), ElementsAre(1, 3));
    EXPECT_EQ(DueIn(2), 30min);
}

TEST_F(SchedulerTest, FiresOnTimeWhenDaylightSavingBegins) {
    machine.clock().SetZone({.Bias = 480,
                             .StandardDate = {.wMonth = 11, .wDay = 1, .wHour = 2},
                             .DaylightDate = {.wMonth = 3, .wDay = 2, .wHour = 2},
                             .DaylightBias = -60});
    machine.clock().SetTime({.wYear = 2026, .wMonth = 3, .wDay = 7, .wHour = 13});  // 5 a.m. local time
    Add(Schedule(1, "Daily").StartAfter(0s).Every(24h));
    EXPECT_THAT(FiredWithin(0s), ElementsAre(1));
    Add(Schedule(2, "Once").OnceAfter(24h));
    EXPECT_THAT(FiredWithin(23h - 1s), ElementsAre());
    EXPECT_THAT(FiredWithin(1s), ElementsAre(1));
    EXPECT_THAT(FiredWithin(1h), ElementsAre(2));
}

TEST_F(SchedulerTest, RemovesAScheduleDuringItsEvent) {
    listener->action = [&] { EXPECT_EQ(Scheduler()->Remove(1), tuva::sOk); };
    Add(Schedule(1, "Repeated").StartAfter(1min).Every(1min));
    EXPECT_THAT(FiredWithin(1min), ElementsAre(1));
    EXPECT_THAT(FiredWithin(1h), ElementsAre());
    EXPECT_EQ(Scheduler()->Remove(1), tuva::eNotFound);
    EXPECT_EQ(Scheduler()->Get(1, nullptr), tuva::eNotFound);
    EXPECT_THAT(Traces(), Not(HasSubstr("failed")));
}

TEST_F(SchedulerTest, StartsFiringAtTheStartupEvent) {
    Add(Schedule(1, "Due").OnceAfter(0s));
    framework->AwaitDue();
    EXPECT_THAT(listener->ids, ElementsAre());
    Fire(&IStartupEvent::OnStartup, true);
    framework->AwaitDue();
    EXPECT_THAT(listener->ids, ElementsAre(1));
}

TEST_F(SchedulerTest, AcceptsOnlyPersistentSchedulesWhileStopping) {
    Fire(&IStartupEvent::OnStartup, true);
    stopping = true;
    EXPECT_EQ(taskManager->SendMessage(MessageClass::Schedules, ost::MessageId{9}), ost::sOk);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(Scheduler()->Add(Schedule(1, "Refused").OnceAfter(0s)), tuva::sFalse);
    Add(Schedule(2, "Kept").OnceAfter(0s).MakePersistent());
    framework->AwaitDue();
    EXPECT_THAT(listener->ids, ElementsAre());

    Restart();
    stopping = false;
    EXPECT_THAT(FiredWithin(0s), ElementsAre(2));
    const auto lines = tracer->lines();
    EXPECT_EQ(std::ranges::count(lines, "bl\t[scheduler]\tReleasing TM done."), 1);
    EXPECT_THAT(Traces(), HasSubstr("Tuva scheduler released. "));
}

TEST_F(SchedulerTest, ListsTheSchedulesOfAllOwners) {
    machine.clock().SetZone({.Bias = -180});
    const tuva::DateTime time(tuva::DateTime::Now().ticks() + Schedule::Duration(1h).count());
    EXPECT_EQ(Scheduler()->Set(7, Schedule(1, "Replaced").StartAt(time).settings(), "Mine"), tuva::sOk);
    EXPECT_EQ(Host().Set(MessageClass::Profiles, 3, Schedule(3, "Other").StartAt(time).settings()), ost::sOk);

    tuva::vector_t<ScheduleInfo> all(1);
    EXPECT_EQ(Scheduler()->GetAll(all), tuva::sOk);
    using testing::FieldsAre;
    EXPECT_THAT(all, ElementsAre(testing::_, FieldsAre(7, MessageClass::Schedules, "Mine", time),
                                 FieldsAre(3, MessageClass::Profiles, "Other", time)));
    EXPECT_EQ(Scheduler()->HashName("abc"), 0xCA6598D0);
    EXPECT_EQ(Scheduler()->HashName(nullptr), 0);
}

TEST_F(SchedulerTest, MovesTheNextRun) {
    ost::ScheduleSettings once = Schedule(1, "Once").OnceAfter(1h).settings();
    once.reserved1 = 1;  // ignored, so the schedule has no period
    once.untilTime = ost::LocalNow();
    ost::ScheduleParameters parameters;
    parameters.data = {4, 2};
    EXPECT_EQ(Host().Set(MessageClass::Schedules, 1, once, &parameters), ost::sOk);
    Add(Schedule(2, "Hourly").StartAfter(150min).RepeatEverySeconds(1h));

    EXPECT_EQ(Scheduler()->ChangeScheduleParameters(MessageClass::Schedules, 1), tuva::sOk);
    EXPECT_EQ(Scheduler()->ChangeScheduleParameters(MessageClass::Schedules, 2, 20'000), tuva::sOk);
    EXPECT_EQ(Scheduler()->ChangeScheduleParameters(MessageClass::Profiles, 2), tuva::eNotFound);

    ost::ScheduleSettings moved;
    EXPECT_EQ(Scheduler()->Get(1, &moved), tuva::sOk);
    EXPECT_EQ(moved.untilTime, ost::Shift(ost::LocalNow(), 10));
    parameters.data.clear();
    EXPECT_EQ(Host().GetParameters(MessageClass::Schedules, 1, parameters), ost::sOk);
    EXPECT_THAT(parameters.data, ElementsAre(4, 2));
    EXPECT_EQ(Scheduler()->Get(2, &moved), tuva::sOk);
    EXPECT_EQ(moved.firstRunTime, ost::Shift(ost::LocalNow(), 20 - 3 * 3600));
    EXPECT_THAT(FiredWithin(10s), ElementsAre(1));
    EXPECT_THAT(FiredWithin(10s), ElementsAre(2));
}

TEST_F(SchedulerTest, ReportsNotReadyWithoutTheTaskManager) {
    ost::ITaskManager* const real = std::exchange(taskManager, nullptr);
    EXPECT_FALSE(Scheduler()->IsAvailable());
    EXPECT_EQ(Scheduler()->Add(Schedule(1, "")), tuva::Result(0x80000063));
    EXPECT_EQ(Scheduler()->GetFrequency(), 0x80000063);
    EXPECT_THAT(Traces(), HasSubstr("; Failed to get ostrel scheduler"));

    taskManager = real;
    EXPECT_EQ(Scheduler()->SetFrequency(60'000), tuva::sOk);
    EXPECT_EQ(Scheduler()->GetFrequency(), 60'000);
    EXPECT_EQ(Scheduler()->SetEnabled(false), tuva::sOk);
    Add(Schedule(1, "Due").OnceAfter(0s));
    EXPECT_THAT(FiredWithin(1h), ElementsAre());
}

}  // namespace
}  // namespace product_platform
