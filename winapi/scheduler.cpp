/*
 * Lets threads block on a condition with an optional deadline, measured on a clock that may run or
 * be moved by hand. A blocked thread lists a Waiter under mutex_ and sleeps on that waiter's own
 * condition variable until a state change or clock move wakes it to check again. The second
 * condition variable, waitersChanged_, serves observers, who wait until threads sleep or idle, or
 * push the clock from deadline to deadline while an action runs.
 */
#include <algorithm>

#include "kernel.h"
#include "winapi/machine/deadlines.h"

namespace winapi {

std::optional<Ticks100ns> Timeout(DWORD milliseconds) {
    if (milliseconds == INFINITE) return std::nullopt;
    return std::chrono::milliseconds(milliseconds);
}

bool Scheduler::WaitUntil(std::unique_lock<std::mutex>& lock, std::optional<Ticks100ns> timeout,
                          const std::function<bool()>& ready) {
    // Tested before the timeout, so a zero timeout still succeeds when the condition already
    // holds.
    if (ready()) return true;
    if (timeout && timeout->count() == 0) return false;

    const ThreadState& thread = CurrentThread();
    Waiter self;
    self.threadId = thread.thread->id;
    self.ready = &ready;
    if (timeout) self.deadline = clock_.Uptime() + *timeout;
    // The list points into this stack frame, so the entry must be erased before the function
    // returns.
    waiters_.push_back(&self);
    waitersChanged_.notify_all();

    bool result = false;
    // The condition is tested before the time left, so one that comes true right at the deadline
    // still counts as success.
    while (!(result = ready()) && !thread.IsOver()) {
        const auto left = timeout ? *self.deadline - clock_.Uptime() : Ticks100ns{};
        if (timeout && left.count() <= 0) break;
        // Unless the clock is running, real time says nothing about the deadline, so the thread
        // sleeps until notified and then works out the time left again.
        if (timeout && clock_.mode() == ClockMode::Running) {
            self.changed.wait_for(lock, left);
        } else {
            self.changed.wait(lock);
        }
    }
    std::erase(waiters_, &self);
    waitersChanged_.notify_all();
    if (!result && thread.IsOver()) throw ProcessEnded{};
    return result;
}

// Takes no lock, so the caller must hold mutex_, which guards the list.
void Scheduler::WakeReady() {
    for (Waiter* waiter : waiters_)
        if ((*waiter->ready)()) waiter->changed.notify_all();
    waitersChanged_.notify_all();  // a thread may have ended
}

void Scheduler::WakeAll() {
    for (Waiter* waiter : waiters_) waiter->changed.notify_all();
    waitersChanged_.notify_all();
}

// Wakes every waiter because a passed deadline isn't part of its condition; each one recomputes
// its time left. Locks mutex_ itself, so don't call it with the mutex held.
void Scheduler::TimeMoved() {
    std::scoped_lock lock(mutex_);
    WakeAll();
}

void Scheduler::AwaitSleepers(int n) {
    std::unique_lock lock(mutex_);
    waitersChanged_.wait(lock, [&] {
        const Ticks100ns now = clock_.Uptime();
        return std::count_if(waiters_.begin(), waiters_.end(), [&](const Waiter* waiter) {
                   // Threads that can already continue aren't sleepers.
                   return waiter->deadline && *waiter->deadline > now && !(*waiter->ready)();
               }) >= n;
    });
}

// Threads that this layer didn't start have ended if only their entry here refers to them.
static bool HasEnded(const std::shared_ptr<Thread>& thread) {
    return thread->ended || thread.use_count() == 1;
}

void Scheduler::Describe(const std::shared_ptr<Thread>& thread, std::u16string_view description) {
    std::scoped_lock lock(mutex_);
    std::erase_if(descriptions_, [](const auto& entry) { return HasEnded(entry.first); });
    descriptions_[thread] = description;
}

// The deadline is in real time, and passing it gives false. If no live thread has the description,
// the result is true at once. A thread whose own deadline has passed isn't idle, even if it hasn't
// woken yet.
bool Scheduler::AwaitIdle(std::u16string_view description, std::chrono::steady_clock::time_point deadline) {
    const auto isIdle = [&](const Thread& thread) {
        return std::ranges::any_of(waiters_, [&](const Waiter* waiter) {
            return waiter->threadId == thread.id && !(*waiter->ready)() &&
                   (!waiter->deadline || *waiter->deadline > clock_.Uptime());
        });
    };
    std::unique_lock lock(mutex_);
    return waitersChanged_.wait_until(lock, deadline, [&] {
        return std::ranges::all_of(descriptions_, [&](const auto& entry) {
            return entry.second != description || HasEnded(entry.first) || isIdle(*entry.first);
        });
    });
}

std::optional<Ticks100ns> Scheduler::NextDeadline() {
    std::scoped_lock lock(mutex_);
    // Passed deadlines are skipped: with 5, 20 and 30 at uptime 10, the result is 20.
    const Ticks100ns now = clock_.Uptime();
    std::optional<Ticks100ns> next;
    for (const Waiter* waiter : waiters_)
        if (waiter->deadline && *waiter->deadline > now)
            next = std::min(next.value_or(*waiter->deadline), *waiter->deadline);
    return next;
}
std::optional<Ticks100ns> NextDeadline() {
    return Parts().scheduler.NextDeadline();
}

void Scheduler::RunThrough(const std::function<void()>& action) {
    const ThreadState caller = CurrentThread();
    DWORD id = 0;
    bool done = false;
    std::exception_ptr failure;
    std::thread runner([&] {
        ThreadState& state = CurrentThread();
        state.process = caller.process;
        state.impersonation = caller.impersonation;
        {
            // The loop below reads id under the same mutex while this thread runs.
            std::scoped_lock lock(mutex_);
            id = state.thread->id;
        }
        try {
            action();
        } catch (...) {
            failure = std::current_exception();
        }
        std::scoped_lock lock(mutex_);
        done = true;
        waitersChanged_.notify_all();
    });
    // Each round waits until the action ends or its thread sleeps with a future deadline, then
    // moves the clock just that far. Two sleeps of 50 ms in a row make two advances.
    for (std::unique_lock lock(mutex_); !done;) {
        std::optional<Ticks100ns> deadline;
        waitersChanged_.wait(lock, [&] {
            deadline.reset();
            for (const Waiter* waiter : waiters_)
                if (waiter->threadId == id) deadline = waiter->deadline;
            return done || (deadline && *deadline > clock_.Uptime());
        });
        if (done) break;
        lock.unlock();
        clock_.Advance(*deadline - clock_.Uptime());
        lock.lock();
    }
    // Joining comes before rethrowing, since destroying a joinable std::thread ends the program.
    runner.join();
    if (failure) std::rethrow_exception(failure);
}

}  // namespace winapi
