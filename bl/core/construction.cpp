#include "construction.h"

#include <condition_variable>
#include <map>
#include <mutex>

namespace product_platform {
namespace {

std::mutex mutex;
std::condition_variable changed;
std::map<std::thread::id, std::thread::id> waitsFor;

bool WaitsForThisThread(std::thread::id thread) {
    // Others may stand in a circle for a moment, until one of them notices.
    for (std::size_t steps = 0; steps < waitsFor.size() && waitsFor.contains(thread); ++steps) {
        thread = waitsFor[thread];
        if (thread == std::this_thread::get_id()) return true;
    }
    return false;
}

}  // namespace

std::shared_ptr<Construction> Construction::Of(const std::weak_ptr<void>& owner) {
    const std::shared_ptr<void> token = owner.lock();
    const auto* const release = std::get_deleter<ReleaseSelf>(token);
    return release ? release->construction : nullptr;
}

bool Construction::Await() const {
    if (IsRunning()) {
        const std::thread::id self = std::this_thread::get_id();
        if (self == thread_) return std::uncaught_exceptions() == exceptionsBefore_;
        std::unique_lock lock(mutex);
        waitsFor[self] = thread_;
        changed.wait(lock, [&] { return !IsRunning() || WaitsForThisThread(thread_); });
        waitsFor.erase(self);
    }
    return state_ != State::Failed;
}

void Construction::End(bool succeeded) {
    std::scoped_lock lock(mutex);
    state_ = succeeded ? State::Succeeded : State::Failed;
    changed.notify_all();
}

Construction::Waiting::Waiting(std::thread::id other) {
    std::scoped_lock lock(mutex);
    waitsFor[std::this_thread::get_id()] = other;
    changed.notify_all();
}

Construction::Waiting::~Waiting() {
    std::scoped_lock lock(mutex);
    waitsFor.erase(std::this_thread::get_id());
}

}  // namespace product_platform
