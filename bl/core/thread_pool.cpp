/*
 * Wraps the thread pool of the host so that plain functions can be added as tasks, and no task
 * gets in once the final wait has begun. AddTask turns a function into an IRunnable and hands it
 * to the pool, and WaitForAllTasks closes the pool and then waits. Both rely on closed_, which is
 * guarded by the mutex.
 */
#include "bl/core/thread_pool.h"

namespace product_platform {
namespace {

using tuva::result_t;

class CallableTask final : public tuva::Implements<tuva::IRunnable> {
public:
    explicit CallableTask(std::function<int()> task) : task_(std::move(task)) {}

    // An exception from the task is caught here and does not reach the thread of the pool. The
    // answer then stays 0.
    int Run() override {
        int answer = 0;
        std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { answer = task_(); });
        return answer;
    }

private:
    const std::function<int()> task_;
};

}  // namespace

tuva::InterfacePtr<tuva::IThreadPool> CreateThreadPool(tuva::IServiceLocator& locator,
                                                       const tuva::ThreadPoolParameters& parameters) {
    tuva::InterfacePtr<tuva::IThreadPool> pool;
    tuva::Check(tuva::Get<tuva::IThreadPoolFactory>(locator)->CreateThreadPool(parameters, pool));
    return pool;
}

tuva::InterfacePtr<tuva::IRunnable> MakeTask(std::function<int()> task) {
    return tuva::Make<CallableTask>(std::move(task));
}

ThreadPoolImpl::ThreadPoolImpl(tuva::IServiceLocator& locator, std::uint32_t maximumThreads,
                               std::uint32_t idleTimeout)
    : environment_(locator),
      pool_(CreateThreadPool(locator, {0, maximumThreads, idleTimeout, 2000, false})) {}

result_t ThreadPoolImpl::AddTask(std::function<int()> task) {
    return tuva::Guarded(environment_.tracer.get(), [&] { return AddTask(MakeTask(std::move(task)).get()); });
}

result_t ThreadPoolImpl::AddTask(tuva::IRunnable* task) {
    // Held during the call to the pool as well, so no task can slip in between the check and the
    // closing.
    std::scoped_lock lock(mutex_);
    if (closed_) return tuva::eOperationCancelled;
    return TUVA_TRY(environment_.tracer.get(), pool_->AddTask(task));
}

result_t ThreadPoolImpl::WaitForAllTasks() {
    {
        std::scoped_lock lock(mutex_);
        // Only the first caller waits. A later one returns at once, even if tasks are still
        // running.
        if (std::exchange(closed_, true)) return tuva::sOk;
    }
    // Runs without the lock: a running task may call AddTask, and it would block on the mutex
    // while this call waits for that task.
    return TUVA_TRY(environment_.tracer.get(), pool_->WaitForAllTasks());
}

}  // namespace product_platform
