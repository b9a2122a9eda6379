// A thread that sleeps by the machine's clock.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "host/framework/thread_pool.h"
#include "tuva/windows/sync.h"

namespace host {

// For a thread of the host that waits by the machine's clock. Throws when there is none to be had.
tuva::windows::Event MakeEvent(bool autoReset);

// Calls an action on a thread of its own: when the time that the last call answered has passed, when the
// clock jumps, and when it is woken.
class Alarm {
public:
    using Delay = std::chrono::milliseconds;
    static constexpr Delay kNever = Delay::max();

    Alarm();
    ~Alarm() { Stop(); }

    void Start(std::function<Delay()> action);
    void Stop();
    void Wake();  // at any time
    // Wakes it, and returns after a whole call, once all alarms sleep; false at the deadline.
    bool AwaitCall(Deadline deadline);

private:
    void Run();

    std::function<Delay()> action_;
    const tuva::windows::Event wake_;
    const std::shared_ptr<void> jumps_;  // of the clock
    std::atomic<bool> over_ = false;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::uint64_t callsBegun_ = 0, callsEnded_ = 0;
    std::thread thread_;
};

}  // namespace host
