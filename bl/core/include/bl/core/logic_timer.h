// One piece of a logic's work that is due later, as its last member:
//
//   LogicTimer update_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { Update(); }};
//
// The logic closes it in OnGoingToStop: nothing can be set from then on.
#pragma once

#include <mutex>

#include "bl/core/logic_callback.h"

namespace product_platform {

// It never runs for a logic that has gone, and no setting outlasts Close or the timer itself.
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
    std::mutex mutex_;  // held while the host's timer is called, which waits for nothing
    tuva::InterfacePtr<tuva::ITimer> timer_;
    const tuva::InterfacePtr<tuva::IRunnable> callback_;
};

}  // namespace product_platform
