// The module runs no threads of its own: the host lends them.
#pragma once

#include <functional>
#include <mutex>

#include "bl/core/context.h"

namespace product_platform {

tuva::InterfacePtr<tuva::IThreadPool> CreateThreadPool(tuva::IServiceLocator& locator,
                                                       const tuva::ThreadPoolParameters& parameters);

// What a task throws is traced, and goes no further.
tuva::InterfacePtr<tuva::IRunnable> MakeTask(std::function<int()> task);

// The pool of all logics; closed when the product stops.
class ThreadPoolImpl final : public tuva::Implements<ILogicThreadPool> {
public:
    ThreadPoolImpl(tuva::IServiceLocator& locator, std::uint32_t maximumThreads, std::uint32_t idleTimeout);

    tuva::result_t AddTask(std::function<int()> task) override;
    tuva::result_t AddTask(tuva::IRunnable* task) override;

    // Refuses tasks from now on, and returns when those that were taken have run.
    tuva::result_t WaitForAllTasks();

private:
    const tuva::ObjectEnvironment environment_;
    const tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::mutex mutex_;  // orders adding against closing
    bool closed_ = false;
};

}  // namespace product_platform
