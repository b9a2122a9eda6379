/*
 * Starts and stops the host with a mocked statistics task, to pin down when the task runs relative
 * to the host's logics and to show that its failure doesn't fail the start.
 */
#include "bl/agreements/statistic_send_task.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using AgreementsTest = ProductTest;

TEST_F(AgreementsTest, TheStatisticsTaskStartsLastAndStopsFirstAndMayFail) {
    using namespace licensing::agreements;
    struct Task : tuva::Implements<IStatisticSendTask> {
        MOCK_METHOD(tuva::result_t, Start, (tuva::IObject*, ITaskCompletion*), (override));
        MOCK_METHOD(tuva::result_t, Stop, (), (override));
    };
    const auto task = tuva::Make<Task>();
    host().locator->Add<IStatisticSendTask>(task);

    std::size_t logics = 0;
    EXPECT_CALL(*task, Start(nullptr, nullptr)).WillOnce([&] {
        // Counted inside the call, so this is how many logics existed at the moment the task was
        // started.
        logics = host().CountLogics();
        return tuva::eUnexpected;
    });
    EXPECT_EQ(Start(), "");
    EXPECT_GT(logics, 0);
    EXPECT_THAT(Traces(), HasSubstr("The statistics task did not start"));

    EXPECT_CALL(*task, Stop()).WillOnce([&] {
        // No logic may be gone yet when the task is stopped.
        EXPECT_GE(host().CountLogics(), logics);
        return tuva::sOk;
    });
    Stop();
}

}  // namespace
}  // namespace host
