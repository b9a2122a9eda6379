#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

#include "tuva/datetime.h"
#include "tuva/handle.h"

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
    // Wakes it, and returns when the action has run from beginning to end. Between Start and Stop.
    void AwaitRound();

private:
    void Run();

    std::function<tuva::DateTime()> action_;
    const tuva::windows::Handle wake_;
    const std::shared_ptr<void> jumps_;  // of the clock
    std::atomic<bool> over_ = false;
    std::atomic<std::uint32_t> begun_ = 0, ended_ = 0;  // rounds
    std::thread thread_;
};

}  // namespace host
