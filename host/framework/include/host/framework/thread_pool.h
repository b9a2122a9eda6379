// Thread pools for the module.
#pragma once

#include <chrono>
#include <memory>

#include "tuva/host/threads.h"

namespace host {

using Deadline = std::chrono::steady_clock::time_point;  // in real time

// Real threads, at most as many as asked for; they start when there is work, and end with the pool.
class ThreadPoolFactory final : public tuva::Implements<tuva::IThreadPoolFactory> {
public:
    ThreadPoolFactory();

    tuva::result_t CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                                    tuva::InterfacePtr<tuva::IThreadPool>& pool) override;

    // Returns when none of its pools has a task; false at the deadline.
    bool AwaitIdle(Deadline deadline);
    std::uint64_t tasksAdded() const;

    struct Activity;

private:
    const std::shared_ptr<Activity> activity_;
};

}  // namespace host
