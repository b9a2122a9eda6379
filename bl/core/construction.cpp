#include "construction.h"

#include <chrono>

namespace product_platform {
namespace {

// Real time, independent of the machine's clock.
constexpr std::chrono::seconds kPatienceOfEvents{2};

}  // namespace

std::shared_ptr<Construction> Construction::Of(const std::weak_ptr<void>& owner) {
    const std::shared_ptr<void> token = owner.lock();
    const auto* const release = std::get_deleter<ReleaseSelf>(token);
    return release ? release->construction : nullptr;
}

bool Construction::AdmitTask() {
    if (IsRunning()) {
        std::unique_lock lock(mutex_);
        ended_.wait(lock, [&] { return !IsRunning(); });
    }
    return state_ != State::Failed;
}

bool Construction::AdmitEvent() {
    if (IsRunning()) {
        if (std::this_thread::get_id() == thread_) return std::uncaught_exceptions() == exceptionsBefore_;
        std::unique_lock lock(mutex_);
        ended_.wait_for(lock, kPatienceOfEvents, [&] { return !IsRunning(); });
    }
    return state_ != State::Failed;
}

void Construction::End(bool succeeded) {
    std::scoped_lock lock(mutex_);
    state_ = succeeded ? State::Succeeded : State::Failed;
    ended_.notify_all();
}

}  // namespace product_platform
