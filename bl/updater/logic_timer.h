#pragma once

#include "bl/core/logic_base.h"
#include "bl/core/thread_pool.h"

namespace bl::updater {

// One piece of a logic's work that is due later. It never runs for a logic that has gone, and no setting
// outlasts Close or the timer itself.
class LogicTimer {
public:
    LogicTimer(tuva::ITimer& timer, std::weak_ptr<product_platform::LogicBase> owner,
               std::function<void()> work)
        : timer_(&timer), callback_(product_platform::MakeTask([owner, work = std::move(work)] {
              if (const auto alive = owner.lock()) std::ignore = tuva::Guarded(alive->tracer(), work);
              return 0;
          })) {}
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

}  // namespace bl::updater
