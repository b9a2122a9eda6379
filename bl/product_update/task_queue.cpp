#include "bl/product_update/task_queue.h"

#include "bl/core/thread_pool.h"
#include "tuva/scope_end.h"

namespace bl::product_update {

using namespace tuva;

namespace {

// The queue whose task is running on this thread.
thread_local const IThreadPool* runningQueue = nullptr;

}  // namespace

TaskQueueHolder::TaskQueueHolder(IServiceLocator& locator)
    : queue_(product_platform::CreateThreadPool(
          locator, {.maximumThreads = 1, .idleTimeout = 0xFFFFFFFF, .waitAtEnd = false})) {}

result_t TaskQueueHolder::Post(std::function<void()> task) {
    const std::scoped_lock lock(mutex_);  // held to the end, because `Close` waits for posted tasks
    if (!queue_) return eInsufficientResources;
    auto run = [queue = queue_, task = std::move(task)]() mutable {
        runningQueue = queue.get();
        const tuva::AtScopeEnd end([] { runningQueue = nullptr; });
        // Destroy the task before `runningQueue` is reset: this may close the queue.
        const std::function<void()> last = std::exchange(task, nullptr);
        last();
        return 0;
    };
    return queue_->AddTask(product_platform::MakeTask(std::move(run)).get());
}

void TaskQueueHolder::Close() {
    InterfacePtr<IThreadPool> queue;
    {
        const std::scoped_lock lock(mutex_);
        std::swap(queue, queue_);
    }
    if (queue && queue.get() != runningQueue) std::ignore = queue->WaitForAllTasks();
}

}  // namespace bl::product_update
