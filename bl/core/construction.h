// The time that a logic's constructor runs. Its tasks, and what other threads bring it, wait for the end: a
// constructor that throws destroys the members before anybody could be told to leave them.
#pragma once

#include <atomic>
#include <exception>
#include <memory>
#include <thread>

namespace product_platform {

class Construction {
public:
    // Of the logic whose GetWeakSelf this is; null for anything else.
    static std::shared_ptr<Construction> Of(const std::weak_ptr<void>& owner);

    // False when the constructor has thrown. Its own thread doesn't wait, nor one that it waits for.
    bool Await() const;
    void End(bool succeeded);
    bool IsRunning() const { return state_ == State::Running; }

    // Stands while this thread waits for what another one constructs.
    class Waiting {
    public:
        explicit Waiting(std::thread::id other);
        ~Waiting();
    };

private:
    enum class State { Running, Succeeded, Failed };

    const std::thread::id thread_ = std::this_thread::get_id();
    const int exceptionsBefore_ = std::uncaught_exceptions();
    std::atomic<State> state_ = State::Running;
};

class LogicBase;

// Ends the token behind GetWeakSelf.
struct ReleaseSelf {
    void operator()(LogicBase* logic) const;
    std::shared_ptr<Construction> construction;
};

}  // namespace product_platform
