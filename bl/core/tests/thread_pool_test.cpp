/*
 * Checks that waiting for a thread pool also closes it, with a task that adds more tasks until
 * AddTask refuses.
 */
#include "bl/core/thread_pool.h"

#include <thread>

#include "testing/logic_test.h"

namespace product_platform {
namespace {

using ThreadPoolTest = vesp::LogicTest;

TEST_F(ThreadPoolTest, StopsAlthoughATaskKeepsAddingTasks) {
    const auto pool = tuva::Make<ThreadPoolImpl>(*locator, 2, 200);
    std::atomic<int> added = 0, ran = 0;
    tuva::result_t last = tuva::sOk;
    ASSERT_EQ(pool->AddTask([&] {
        while ((last = pool->AddTask([&] { return ++ran; })) == tuva::sOk) ++added, std::this_thread::yield();
        // Not a std::exception, so the trace can only call it unknown.
        throw 1;
        return 0;
    }),
              tuva::sOk);

    // Must close the pool before it waits, or the loop above would go on adding tasks and the wait
    // would not end.
    EXPECT_EQ(pool->WaitForAllTasks(), tuva::sOk);
    EXPECT_EQ(last, tuva::eOperationCancelled);
    EXPECT_EQ(ran, added);
    EXPECT_THAT(Traces(), testing::HasSubstr("unknown exception"));
    EXPECT_EQ(pool->WaitForAllTasks(), tuva::sOk);
}

}  // namespace
}  // namespace product_platform
