// Timers by the machine's clock.
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include "host/framework/thread_pool.h"
#include "tuva/windows/handle.h"

namespace host {

class Timer final : public tuva::Implements<tuva::ITimer> {
public:
    explicit Timer(tuva::InterfacePtr<ThreadPoolFactory> pools = tuva::Make<ThreadPoolFactory>());
    ~Timer() override;

    tuva::result_t Set(tuva::IRunnable* callback, std::uint32_t milliseconds) override;
    tuva::result_t SetRepeated(tuva::IRunnable* callback, std::uint32_t milliseconds) override;
    tuva::result_t Cancel(tuva::IRunnable* callback) override;
    tuva::result_t CancelAndWait(tuva::IRunnable* callback) override;

    // Returns when nothing is due and nothing runs, here and in all pools; false at the deadline.
    bool AwaitDue(Deadline deadline = Deadline::max());

private:
    using Milliseconds = std::uint64_t;  // of the machine's uptime
    struct Entry {
        tuva::InterfacePtr<tuva::IRunnable> callback;
        bool armed = false;
        Milliseconds due = 0;
        Milliseconds period = 0;  // 0: once
        bool running = false;
        std::thread::id runner;
    };

    tuva::result_t Arm(tuva::IRunnable* callback, Milliseconds delay, Milliseconds period);
    void Work();
    void Run(tuva::IRunnable* callback);

    const tuva::windows::Handle changed_;  // wakes the thread that waits for the next time
    const std::shared_ptr<void> jumps_;    // so does a jump of the clock
    const tuva::InterfacePtr<ThreadPoolFactory> pools_;
    const tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::map<tuva::IRunnable*, Entry> entries_;
    bool closed_ = false;
    std::thread thread_;
};

}  // namespace host
