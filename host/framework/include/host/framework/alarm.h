// A thread that waits by the machine's clock.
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

// Creates an event for threads that wait by the machine's clock. Throws on failure.
tuva::windows::Event MakeEvent(bool autoReset);

// Calls an action on its own thread: at the start, after the delay that the last call returned, when the
// clock jumps, and after `Wake`.
class Alarm {
public:
    using Delay = std::chrono::milliseconds;
    static constexpr Delay kNever = Delay::max();

    Alarm();
    ~Alarm() { Stop(); }

    void Start(std::function<Delay()> action);
    void Stop();
    void Wake();  // allowed at any time
    // Wakes the alarm, and waits until a new call has ended and all alarms sleep. Returns false at the
    // deadline.
    bool AwaitCall(Deadline deadline);

private:
    void Run();

    std::function<Delay()> action_;
    const tuva::windows::Event wake_;
    const std::shared_ptr<void> jumps_;  // subscription to clock jumps
    std::atomic<bool> over_ = false;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::uint64_t callsBegun_ = 0, callsEnded_ = 0;
    std::thread thread_;
};

}  // namespace host
