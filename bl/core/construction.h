// The time that a logic's constructor runs. Its tasks, and what other threads bring it, wait for the end: a
// constructor that throws destroys the members before anybody could be told to leave them.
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
    // Of the logic whose GetWeakSelf this is; null for anything else.
    static std::shared_ptr<Construction> Of(const std::weak_ptr<void>& owner);

    // These wait, and answer false when the constructor has thrown.
    bool AdmitTask();
    // Its sender may be the constructor itself, or hold a lock that the constructor needs. So it doesn't wait
    // on that thread, and not for ever on another.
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

// Ends the token behind GetWeakSelf.
struct ReleaseSelf {
    void operator()(LogicBase* logic) const;
    std::shared_ptr<Construction> construction;
};

}  // namespace product_platform
