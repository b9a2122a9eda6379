// Runs tasks on thread pools of the host.
#pragma once

#include <functional>
#include <mutex>

#include "bl/core/context.h"

namespace product_platform {

tuva::InterfacePtr<tuva::IThreadPool> CreateThreadPool(tuva::IServiceLocator& locator,
                                                       const tuva::ThreadPoolParameters& parameters);

// Creates a task that catches and traces all exceptions.
tuva::InterfacePtr<tuva::IRunnable> MakeTask(std::function<int()> task);

// The thread pool that all logics share. Closed when the product stops.
class ThreadPoolImpl final : public tuva::Implements<ILogicThreadPool> {
public:
    ThreadPoolImpl(tuva::IServiceLocator& locator, std::uint32_t maximumThreads, std::uint32_t idleTimeout);

    tuva::result_t AddTask(std::function<int()> task) override;
    tuva::result_t AddTask(tuva::IRunnable* task) override;

    // Refuses new tasks, and waits until the accepted ones have run.
    tuva::result_t WaitForAllTasks();

private:
    const tuva::ObjectEnvironment environment_;
    const tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::mutex mutex_;  // prevents adding a task after closing
    bool closed_ = false;
};

}  // namespace product_platform
