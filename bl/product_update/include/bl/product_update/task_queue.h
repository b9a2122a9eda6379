// Work that runs one piece after the other, on a thread of the host.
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

    // What the task throws is traced. 0x8000006C after the end.
    tuva::result_t Post(std::function<void()> task);
    // Takes nothing more, and returns when all that was posted has run. From one of its own tasks it returns
    // at once: the others still run.
    void Close();

private:
    std::mutex mutex_;
    tuva::InterfacePtr<tuva::IThreadPool> queue_;
};

}  // namespace bl::product_update
