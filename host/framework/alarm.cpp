/*
 * Calls an action repeatedly on its own thread, and each call returns the delay before the next
 * one. The thread waits on an auto-reset event, so Wake(), a clock jump or Stop() ends the delay
 * early. Two counters under the mutex let AwaitCall() recognize a call that began after it asked.
 */
#include "host/framework/alarm.h"

#include <algorithm>

#include "tuva/exception.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/sync.h"

namespace host {
namespace {

constexpr char16_t kThreadName[] = u"Alarm";
constexpr Alarm::Delay kPauseAfterFailure = std::chrono::seconds(1);

winapi::DWORD Timeout(Alarm::Delay delay) {
    if (delay == Alarm::kNever) return winapi::INFINITE;
    // INFINITE is kept for kNever, so a very long delay is capped just below it, and a negative
    // one becomes 0.
    return static_cast<winapi::DWORD>(std::clamp<Alarm::Delay::rep>(delay.count(), 0, winapi::INFINITE - 1));
}

}  // namespace

tuva::windows::Event MakeEvent(bool autoReset) {
    tuva::windows::Event event;
    if (const tuva::result_t result = event.Create(autoReset); Failed(result))
        throw tuva::ResultCodeException(result, u"an event can't be created");
    return event;
}

Alarm::Alarm()
    : wake_(MakeEvent(true)), jumps_(winapi::Machine::Current().clock().OnJump([this] { Wake(); })) {}

void Alarm::Start(std::function<Delay()> action) {
    action_ = std::move(action);
    thread_ = std::thread([this] { Run(); });
}

void Alarm::Stop() {
    if (!thread_.joinable()) return;
    // Set before Wake(), or the thread could check the flag too early and go back to sleep.
    over_ = true;
    Wake();
    thread_.join();
}

void Alarm::Wake() {
    std::ignore = wake_.Set();
}

bool Alarm::AwaitCall(Deadline deadline) {
    std::unique_lock lock(mutex_);
    // A call already running may have missed the caller's latest change, so it doesn't count. With
    // 5 begun and 4 ended, the wait lasts until 6 have ended.
    const std::uint64_t begun = callsBegun_;
    Wake();
    if (!returned_.wait_until(lock, deadline, [&] { return callsEnded_ > begun; })) return false;
    lock.unlock();
    // All alarms share this thread name, so this waits for all of them.
    return winapi::Machine::Current().clock().AwaitIdle(kThreadName, deadline);
}

void Alarm::Run() {
    winapi::SetThreadDescription(winapi::GetCurrentThread(), kThreadName);
    while (!over_) {
        // Stays in force if the action throws, so the loop tries again after a second.
        Delay next = kPauseAfterFailure;
        std::unique_lock lock(mutex_);
        ++callsBegun_;
        lock.unlock();
        std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { next = action_(); });
        lock.lock();
        ++callsEnded_;
        lock.unlock();
        returned_.notify_all();
        winapi::WaitForSingleObject(wake_.get(), Timeout(next));
    }
}

}  // namespace host
