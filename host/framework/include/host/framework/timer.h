// Timers that follow the machine's clock.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "host/framework/alarm.h"
#include "host/framework/thread_pool.h"

namespace host {

class Timer final : public tuva::Implements<tuva::ITimer> {
public:
    // Limits the threads for callbacks, which start only when needed.
    explicit Timer(tuva::InterfacePtr<ThreadPoolFactory> pools = tuva::Make<ThreadPoolFactory>(),
                   std::uint32_t threads = 256);
    ~Timer() override;

    tuva::result_t Set(tuva::IRunnable* callback, std::uint32_t milliseconds) override;
    tuva::result_t SetRepeated(tuva::IRunnable* callback, std::uint32_t milliseconds) override;
    tuva::result_t Cancel(tuva::IRunnable* callback) override;
    tuva::result_t CancelAndWait(tuva::IRunnable* callback) override;

    // Waits until no callback is due or running, and all pools are idle. Returns false at the deadline.
    bool AwaitDue(Deadline deadline = Deadline::max());

private:
    using Milliseconds = std::uint64_t;  // of the machine's uptime
    struct Entry {
        tuva::InterfacePtr<tuva::IRunnable> callback;
        bool armed = false;
        Milliseconds due = 0;
        Milliseconds period = 0;  // 0 if it runs only once
        bool running = false;     // or waiting for a thread of the pool
        std::thread::id runner;   // set only during the call
    };

    tuva::result_t Arm(tuva::IRunnable* callback, Milliseconds delay, Milliseconds period);
    Alarm::Delay StartDue();  // returns the time until the next one is due
    void Run(tuva::IRunnable* callback);

    const tuva::InterfacePtr<ThreadPoolFactory> pools_;
    const tuva::InterfacePtr<tuva::IThreadPool> pool_;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::map<tuva::IRunnable*, Entry> entries_;
    Alarm alarm_;
};

}  // namespace host
