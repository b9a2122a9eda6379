// Thread pools for the module.
#pragma once

#include <chrono>
#include <memory>

#include "tuva/host/threads.h"

namespace host {

using Deadline = std::chrono::steady_clock::time_point;  // in real time

// Its pools share their threads. New ones start while all others are busy, so no pool waits for another.
class ThreadPoolFactory final : public tuva::Implements<tuva::IThreadPoolFactory> {
public:
    ThreadPoolFactory();

    tuva::result_t CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                                    tuva::InterfacePtr<tuva::IThreadPool>& pool) override;

    // Returns when none of its pools has a task; false at the deadline.
    bool AwaitIdle(Deadline deadline);
    std::uint64_t tasksAdded() const;

    struct Threads;

private:
    const std::shared_ptr<Threads> threads_;
};

}  // namespace host
