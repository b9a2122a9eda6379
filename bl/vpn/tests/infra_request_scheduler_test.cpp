/*
 * Asks the scheduler for one retry after another and reads the chosen delay from a fake timer,
 * which records it but never runs the callback. Time passes only when a test moves the machine's
 * clock, so the day-long limit and a clock set back can be checked at once. The limits come from
 * the fixture: 10 minutes for one delay, 24 hours for a series of retries.
 */
#include "infra_request_scheduler.h"

#include "testing/logic_test.h"

namespace bl::vpn {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Ge;
using testing::HasSubstr;
using testing::Le;
using tuva::result_t;

struct Timer final : tuva::Implements<tuva::ITimer> {
    result_t Set(tuva::IRunnable*, std::uint32_t milliseconds) override {
        // The delay is recorded even if a failure is returned, so Next() has to go by the
        // scheduler's answer and not by the delay alone.
        return delay = milliseconds, result;
    }
    result_t SetRepeated(tuva::IRunnable*, std::uint32_t) override { return tuva::eNotImplemented; }
    result_t Cancel(tuva::IRunnable*) override { return delay = 0, result; }
    result_t CancelAndWait(tuva::IRunnable* callback) override { return Cancel(callback); }

    std::uint32_t delay = 0;
    result_t result = tuva::sOk;
};

struct InfraRequestSchedulerTest : vesp::LogicTest {
    InfraRequestSchedulerTest() {
        Put<tuva::ITimer>(fake);
        scheduler.emplace(*locator, tracer.get(), "Locations", product_platform::MakeTask([] { return 0; }),
                          10min, 24h);
    }
    // Returns 0 if nothing was scheduled.
    std::uint32_t Next() { return scheduler->TryToScheduleRequest() ? fake->delay : 0; }

    const tuva::InterfacePtr<Timer> fake = tuva::Make<Timer>();
    std::optional<InfraRequestScheduler> scheduler;
};

TEST_F(InfraRequestSchedulerTest, IncreasesRandomDelaysUpToTenMinutes) {
    std::set<std::uint32_t> longest;
    for (int streak = 0; streak < 20; ++streak) {
        // The upper bound grows by a factor of 50 from 50 ms: 2,500, 125,000, then 6,250,000,
        // which is cut to the 10 minutes. The delay lies between half the bound and the bound.
        for (const std::uint32_t most : {50, 2'500, 125'000, 600'000, 600'000, 600'000})
            EXPECT_THAT(Next(), AllOf(Ge(most / 2), Le(most)));
        longest.insert(fake->delay);
        scheduler->Reset();
        EXPECT_EQ(fake->delay, 0u);
    }
    // The last delay can take some 300,000 values, so 20 streaks with so few different ones would
    // mean that it isn't random.
    EXPECT_GT(longest.size(), 10u);
    EXPECT_THAT(Traces(), HasSubstr("[InfraRequestScheduler][Locations]\tCreate scheduler MaxRequestDelay = "
                                    "10min MaxRetriesPeriod = 1440min"));
}

TEST_F(InfraRequestSchedulerTest, StopsRetryingAfterADay) {
    Next();
    machine.clock().Advance(24h - 1s);
    // The second delay would be 1250 to 2500 ms, but just 1 s of the day is left, so it is cut to
    // that.
    EXPECT_EQ(Next(), 1000u);
    machine.clock().Advance(990ms);
    // Now 10 ms are left, less than the smallest delay of 25 ms, and the scheduler's own check
    // refuses it.
    EXPECT_EQ(Next(), 0u);
    EXPECT_THAT(Traces(), HasSubstr("(delay >= Base / 2 && delay <= m_maxRequestDelay),(bool) failed"));

    // The limit must also hold for more than 32 bits of milliseconds.
    machine.clock().Advance(std::chrono::milliseconds(1LL << 32) - 12h);
    // 2^32 ms + 12h - 10ms have passed since the first retry. Cut to 32 bits, that would look like
    // less than 12 hours and allow a retry.
    EXPECT_EQ(Next(), 0u);
    EXPECT_THAT(Traces(), HasSubstr("Maximum retries period reached"));
    scheduler->Reset();
    EXPECT_THAT(Next(), AllOf(Ge(25u), Le(50u)));
}

TEST_F(InfraRequestSchedulerTest, StartsOverWhenTheClockIsSetBack) {
    Next();
    Next();
    machine.clock().SetTime(tuva::DateTime::Now().ticks() - 3600 * tuva::DateTime::kPerSecond);
    // A third delay in the same streak would be at least 62,500 ms; time that runs backwards
    // begins a new streak instead.
    EXPECT_THAT(Next(), AllOf(Ge(25u), Le(50u)));
    EXPECT_THAT(Next(), AllOf(Ge(1250u), Le(2500u)));
}

TEST_F(InfraRequestSchedulerTest, SchedulesNothingWhenStoppedOrWhenTheTimerFails) {
    fake->result = tuva::eNotReady;
    EXPECT_EQ(Next(), 0u);
    fake->result = tuva::sOk;
    EXPECT_NE(Next(), 0u);
    scheduler->Stop();
    EXPECT_FALSE(scheduler->TryToScheduleRequest());
    EXPECT_EQ(fake->delay, 0u);
}

}  // namespace
}  // namespace bl::vpn
