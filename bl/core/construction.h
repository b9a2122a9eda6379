// Tracks whether a logic's constructor is still running. Tasks and events wait for its end, because a
// constructor that throws destroys the members that they would use.
#pragma once

#include <atomic>
#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <thread>

namespace product_platform {

class Construction {
public:
    // Returns null if `owner` isn't the GetWeakSelf of a logic.
    static std::shared_ptr<Construction> Of(const std::weak_ptr<void>& owner);

    // Both wait for the constructor, and return false if it has thrown.
    bool AdmitTask();
    // Doesn't wait on the constructor's own thread, and not forever on others: the sender may hold a lock
    // that the constructor needs.
    bool AdmitEvent();

    void End(bool succeeded);
    bool IsRunning() const { return state_ == State::Running; }

private:
    enum class State { Running, Succeeded, Failed };

    const std::thread::id thread_ = std::this_thread::get_id();
    const int exceptionsBefore_ = std::uncaught_exceptions();
    std::mutex mutex_;
    std::condition_variable ended_;
    std::atomic<State> state_ = State::Running;
};

class LogicBase;

// The deleter of the pointer behind GetWeakSelf: releases its reference to the logic.
struct ReleaseSelf {
    void operator()(LogicBase* logic) const;
    std::shared_ptr<Construction> construction;
};

}  // namespace product_platform
