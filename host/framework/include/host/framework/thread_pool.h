#pragma once

#include <chrono>
#include <memory>

#include "tuva/host/threads.h"

namespace host {

using Deadline = std::chrono::steady_clock::time_point;  // in real time

// All pools share their threads. A new thread starts if all others are busy, so that no pool waits for
// another.
class ThreadPoolFactory final : public tuva::Implements<tuva::IThreadPoolFactory> {
public:
    ThreadPoolFactory();

    tuva::result_t CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                                    tuva::InterfacePtr<tuva::IThreadPool>& pool) override;

    // Waits until no pool has a task. Returns false at the deadline.
    bool AwaitIdle(Deadline deadline);
    std::uint64_t tasksAdded() const;

    struct Threads;

private:
    const std::shared_ptr<Threads> threads_;
};

}  // namespace host
