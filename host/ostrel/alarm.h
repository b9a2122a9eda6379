#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "host/framework/thread_pool.h"
#include "tuva/datetime.h"
#include "tuva/windows/handle.h"

namespace host {

// Calls an action on a thread of its own: when the machine's clock reaches the time that the last call
// answered, when the clock jumps, and when it is woken.
class Alarm {
public:
    Alarm();
    ~Alarm() { Stop(); }

    void Start(std::function<tuva::DateTime()> action);
    void Stop();
    void Wake();  // at any time
    // Wakes it, and returns after a whole call; false at the deadline.
    bool AwaitCall(Deadline deadline);

private:
    void Run();

    std::function<tuva::DateTime()> action_;
    const tuva::windows::Handle wake_;
    const std::shared_ptr<void> jumps_;  // of the clock
    std::atomic<bool> over_ = false;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::uint64_t callsBegun_ = 0, callsEnded_ = 0;
    std::thread thread_;
};

}  // namespace host
