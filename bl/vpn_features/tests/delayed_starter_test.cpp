/*
 * Checks that the first ready event of a run triggers the start of delayed tasks and that later
 * ones are ignored, using a fake lifecycle that counts the starts.
 */
#include "bl/core/lifecycle.h"
#include "testing/logic_test.h"

namespace bl::vpn_features {

using namespace product_platform;

extern const LogicRegistryRecord kDelayedStarter;

namespace {

struct DelayedStarterTest : vesp::LogicTest {
    struct Lifecycle final : tuva::Implements<IStartDelayedTasksEvent> {
        tuva::result_t OnStartDelayedTasks() override { return ++starts, tuva::sOk; }
        int starts = 0;
    };

    DelayedStarterTest() { Register(kDelayedStarter); }
    void Ready() { Fire(&IReadyForDelayedStartEvent::OnReadyForDelayedStart); }

    const tuva::InterfacePtr<Lifecycle> lifecycle = tuva::Make<Lifecycle>();
};

TEST_F(DelayedStarterTest, TriesToStartDelayedTasksOncePerRun) {
    Ready();  // fails, because the lifecycle is missing
    Put<IStartDelayedTasksEvent>(lifecycle);
    // The lifecycle is there now, but the failed attempt has used up this run, so the count stays
    // 0.
    Ready();
    EXPECT_EQ(lifecycle->starts, 0);

    // A restart allows one new attempt; the second event after it must not raise the count to 2.
    Restart();
    Ready();
    Ready();
    EXPECT_EQ(lifecycle->starts, 1);
}

}  // namespace
}  // namespace bl::vpn_features
