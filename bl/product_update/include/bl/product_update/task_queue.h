// Runs tasks one after another on a thread of the host.
#pragma once

#include <functional>
#include <mutex>

#include "tuva/host/threads.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

class TaskQueueHolder {
public:
    explicit TaskQueueHolder(tuva::IServiceLocator& locator);
    TaskQueueHolder(const TaskQueueHolder&) = delete;
    TaskQueueHolder& operator=(const TaskQueueHolder&) = delete;
    ~TaskQueueHolder() { Close(); }

    // Exceptions of the task are traced. Returns 0x8000006C after `Close`.
    tuva::result_t Post(std::function<void()> task);
    // Refuses new tasks, and waits until the posted ones have run, unless one of them is the caller.
    void Close();

private:
    std::mutex mutex_;
    tuva::InterfacePtr<tuva::IThreadPool> queue_;
};

}  // namespace bl::product_update
