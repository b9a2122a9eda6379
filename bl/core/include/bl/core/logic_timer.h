// Runs a function of a logic after a delay. Declare the timer as the last member:
//
//   LogicTimer update_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { Update(); }};
//
// Close it in OnGoingToStop, so that it can't be set again.
#pragma once

#include <mutex>

#include "bl/core/logic_callback.h"

namespace product_platform {

// The function never runs once the logic is gone. Close and the destructor cancel a pending run.
class LogicTimer {
public:
    LogicTimer(tuva::ITimer& timer, std::weak_ptr<LogicBase> owner, std::function<void()> work)
        : timer_(&timer), callback_(MakeCallback(std::move(owner), std::move(work))) {}
    ~LogicTimer() { Close(); }

    void Set(std::uint32_t milliseconds) {
        std::scoped_lock lock(mutex_);
        if (timer_) tuva::Check(timer_->Set(callback_.get(), milliseconds));
    }
    void Cancel() {
        std::scoped_lock lock(mutex_);
        if (timer_) std::ignore = timer_->Cancel(callback_.get());
    }
    void Close() {
        std::scoped_lock lock(mutex_);
        if (const auto timer = std::exchange(timer_, nullptr)) std::ignore = timer->Cancel(callback_.get());
    }

private:
    std::mutex mutex_;  // held during calls to the host's timer, which never block
    tuva::InterfacePtr<tuva::ITimer> timer_;
    const tuva::InterfacePtr<tuva::IRunnable> callback_;
};

}  // namespace product_platform
