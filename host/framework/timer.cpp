#include "host/framework/timer.h"

#include <algorithm>

#include "host/framework/call.h"
#include "tuva/exception.h"
#include "winapi/time.h"

namespace host {
namespace {

using tuva::result_t;

constexpr Alarm::Delay kPauseWithoutThreads = std::chrono::seconds(1);

tuva::InterfacePtr<tuva::IThreadPool> MakePool(ThreadPoolFactory& pools, std::uint32_t threads) {
    tuva::InterfacePtr<tuva::IThreadPool> pool;
    tuva::Check(pools.CreateThreadPool({.maximumThreads = threads}, pool));
    return pool;
}

}  // namespace

Timer::Timer(tuva::InterfacePtr<ThreadPoolFactory> pools, std::uint32_t threads)
    : pools_(std::move(pools)), pool_(MakePool(*pools_, threads)) {
    alarm_.Start([this] { return StartDue(); });
}

Timer::~Timer() {
    alarm_.Stop();
    std::ignore = pool_->WaitForAllTasks();
}

result_t Timer::Arm(tuva::IRunnable* callback, Milliseconds delay, Milliseconds period) {
    if (!callback) return tuva::eInvalidArgument;
    {
        std::scoped_lock lock(mutex_);
        Entry& entry = entries_[callback];
        if (!entry.callback) entry.callback = tuva::InterfacePtr(callback);
        entry.armed = true;
        entry.due = winapi::GetTickCount64() + delay;
        entry.period = period;
    }
    returned_.notify_all();
    alarm_.Wake();
    return tuva::sOk;
}

result_t Timer::Set(tuva::IRunnable* callback, std::uint32_t milliseconds) {
    return Arm(callback, milliseconds, 0);
}

result_t Timer::SetRepeated(tuva::IRunnable* callback, std::uint32_t milliseconds) {
    return Arm(callback, milliseconds, std::max(1u, milliseconds));
}

result_t Timer::Cancel(tuva::IRunnable* callback) {
    tuva::InterfacePtr<tuva::IRunnable> released;  // destroyed outside the lock
    std::scoped_lock lock(mutex_);
    const auto entry = entries_.find(callback);
    if (entry == entries_.end()) return tuva::sOk;
    entry->second.armed = false;
    returned_.notify_all();
    if (entry->second.running) return tuva::sOk;
    released = std::move(entry->second.callback);
    entries_.erase(entry);
    return tuva::sOk;
}

result_t Timer::CancelAndWait(tuva::IRunnable* callback) {
    const result_t result = Cancel(callback);
    std::unique_lock lock(mutex_);
    returned_.wait(lock, [&] {
        const auto entry = entries_.find(callback);
        return entry == entries_.end() || !entry->second.running ||
               entry->second.runner == std::this_thread::get_id();
    });
    return result;
}

bool Timer::AwaitDue(Deadline deadline) {
    const auto nothingDue = [this] {
        const Milliseconds now = winapi::GetTickCount64();
        return std::ranges::none_of(entries_, [&](const auto& item) {
            return item.second.running || (item.second.armed && item.second.due <= now);
        });
    };
    // Repeat, because tasks set timers, and timers add tasks.
    for (;;) {
        const std::uint64_t added = pools_->tasksAdded();
        if (!pools_->AwaitIdle(deadline)) return false;
        std::unique_lock lock(mutex_);
        if (!returned_.wait_until(lock, deadline, nothingDue)) return false;
        if (pools_->tasksAdded() == added) return true;
    }
}

Alarm::Delay Timer::StartDue() {
    Alarm::Delay next = Alarm::kNever;
    std::scoped_lock lock(mutex_);
    const Milliseconds now = winapi::GetTickCount64();
    for (auto& [callback, entry] : entries_) {
        if (!entry.armed || entry.running) continue;  // running callbacks are checked again when they end
        if (entry.due > now) {
            next = std::min(next, Alarm::Delay(entry.due - now));
            continue;
        }
        entry.running = true;
        entry.armed = entry.period != 0;
        entry.due = now + entry.period;
        const auto task = tuva::Make<Call>([this, callback = callback] { Run(callback); });
        if (Succeeded(pool_->AddTask(task.get()))) continue;
        // The pools have no thread yet, and can't start one.
        entry.running = false;
        entry.armed = true;
        entry.due = now + kPauseWithoutThreads.count();
        next = std::min(next, kPauseWithoutThreads);
    }
    return next;
}

void Timer::Run(tuva::IRunnable* callback) {
    {
        std::scoped_lock lock(mutex_);
        entries_.at(callback).runner = std::this_thread::get_id();
    }
    std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { callback->Run(); });
    tuva::InterfacePtr<tuva::IRunnable> released;
    {
        std::scoped_lock lock(mutex_);
        const auto entry = entries_.find(callback);
        entry->second.running = false;
        entry->second.runner = {};
        if (!entry->second.armed) {
            released = std::move(entry->second.callback);
            entries_.erase(entry);
        }
    }
    returned_.notify_all();
    alarm_.Wake();
}

}  // namespace host
