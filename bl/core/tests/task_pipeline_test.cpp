/*
 * Checks the task pipeline of a logic: sequential tasks run one by one in the order of their
 * pushes, an exception does not stop the next one, and a stopped pipeline refuses new tasks.
 * Worker makes the needed members of Logic public, and the fixture creates it in the container.
 * Latches hold a running task at a known point while the test pushes, stops or cancels.
 */
#include "bl/core/task_pipeline.h"

#include <latch>
#include <regex>

#include "bl/core/logic.h"
#include "testing/logic_test.h"

namespace product_platform {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Worker final : public Logic<Worker, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0xC0DE0002};
    static constexpr char kName[] = "Worker";
    using Logic::Logic;
    using Logic::pipeline;
    using Logic::PushSequentialTask;
    using Logic::PushTask;
};

struct TaskPipelineTest : vesp::LogicTest {
    TaskPipelineTest() {
        static constexpr LogicRegistryRecord kWorker = LogicRegistryRecord::Of<Worker>();
        Register(kWorker);
        worker = static_cast<Worker*>(Create(kWorker).get());
    }
    // Returns the traces of tasks, without their addresses.
    std::vector<std::string> TaskTraces() const {
        std::vector<std::string> found;
        for (const std::string& line : tracer->lines()) {
            // Group 1 is the optional task name with its tab, and group 2 begins with Begin,
            // Exception or Completed. The address between them differs from run to run, so it is
            // in neither group.
            static const std::regex kTask("bl\t\\[Worker\\]\t(.*)\\[Pipeline\\]\t#0x[0-9a-f]+( [BEC].*)");
            if (std::smatch match; std::regex_match(line, match, kTask))
                found.push_back(match[1].str() + match[2].str());
        }
        return found;
    }

    Worker* worker;  // owned by the container
};

TEST_F(TaskPipelineTest, RunsTasksInOrderEvenIfTheyThrow) {
    std::latch pushed(1);
    std::vector<int> ran;
    std::ignore = worker->PushSequentialTask([&] {
        // Keeps the first task running until the other two are queued behind it.
        pushed.wait();
        ran.push_back(1);
        throw std::runtime_error("no luck");
    });
    // An empty function is accepted, but calling it throws std::bad_function_call. This gives the
    // second Exception trace.
    EXPECT_EQ(worker->PushSequentialTask(std::function<void()>()), tuva::sOk);
    EXPECT_EQ(worker->PushSequentialTask("Unblock", [&] { ran.push_back(2); }), tuva::sOk);
    pushed.count_down();
    Settle();

    EXPECT_THAT(ran, ElementsAre(1, 2));
    EXPECT_THAT(TaskTraces(), ElementsAre(" Begin", " Exception", " Completed", " Begin", " Exception",
                                          " Completed", "[Unblock]	 Begin", "[Unblock]	 Completed"));
    EXPECT_THAT(Traces(), HasSubstr("no luck"));
}

TEST_F(TaskPipelineTest, RunsOnlyQueuedTasksAtShutdown) {
    std::latch stopping(1);
    int ran = 0;
    std::ignore = worker->PushSequentialTask([&] { stopping.wait(); });
    std::ignore = worker->PushSequentialTask([&] { ++ran; });
    // Goes through PushTask because the pipeline itself is blocked by its first task, which waits
    // for this latch.
    worker->PushTask([&] { stopping.count_down(); });
    worker->Shutdown();
    // Read without Settle, so Shutdown itself has to wait for the queued task.
    EXPECT_EQ(ran, 1);

    const auto captured = std::make_shared<int>();
    const auto push = [&] { return worker->PushSequentialTask([&ran, captured] { ++ran; }); };
    EXPECT_EQ(push(), tuva::sFalse);
    worker->Close();
    worker->Close();
    EXPECT_EQ(push(), tuva::sFalse);
    EXPECT_EQ(worker->pipeline().WaitForAllTasks(), tuva::sFalse);
    // A refused task must be destroyed, or its copy of captured would still count.
    EXPECT_EQ(captured.use_count(), 1);
    Settle();
    EXPECT_EQ(ran, 1);
    EXPECT_THAT(Traces(), HasSubstr(" New task has been ignored, because shouldIgnoreNewTasks is true"));
}

TEST_F(TaskPipelineTest, CancelsOnlyTasksThatHaveNotStarted) {
    std::latch started(1), cancelled(1);
    int ran = 0;
    std::ignore = worker->PushSequentialTask([&] {
        started.count_down();
        cancelled.wait();
        ++ran;
    });
    std::ignore = worker->PushSequentialTask([&] { ran += 10; });
    // Without this wait the cancellation could drop the first task too, and ran would stay 0.
    started.wait();
    EXPECT_EQ(worker->pipeline().CancelQueuedTasks(), tuva::sOk);
    cancelled.count_down();
    Settle();
    EXPECT_EQ(ran, 1);
}

}  // namespace
}  // namespace product_platform
