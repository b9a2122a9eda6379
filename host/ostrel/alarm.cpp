/*
 * Repeats an action on one thread, which sleeps between rounds until the time that the action
 * returned, a clock jump or a call to Wake. Start stores the action before it creates the thread,
 * since Run reads it without a lock. Stop sets the flag first and then wakes the thread, so that
 * Run sees it when the wait ends.
 */
#include "alarm.h"

#include <algorithm>

#include "tuva/exception.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/sync.h"

namespace host {
namespace {

constexpr std::uint64_t kTicksPerMillisecond = 10'000;
// One below INFINITE, so a very distant time causes an early extra round instead of a wait without
// a timeout.
constexpr std::uint64_t kLongestWait = winapi::INFINITE - 1;

winapi::DWORD MillisecondsUntil(tuva::DateTime time) {
    const std::uint64_t now = tuva::DateTime::Now().ticks();
    if (time.ticks() <= now) return 0;
    // Rounds up, so that the wait doesn't end before the time: 10'001 ticks give 2 ms, not 1.
    const std::uint64_t rest = (time.ticks() - now + kTicksPerMillisecond - 1) / kTicksPerMillisecond;
    return static_cast<winapi::DWORD>(std::min(rest, kLongestWait));
}

}  // namespace

Alarm::Alarm()
    : wake_(winapi::CreateEventW(nullptr, false, false, nullptr)),
      jumps_(winapi::Machine::Current().clock().OnJump([this] { Wake(); })) {}

void Alarm::Start(std::function<tuva::DateTime()> action) {
    action_ = std::move(action);
    thread_ = std::thread([this] { Run(); });
}

void Alarm::Stop() {
    if (!thread_.joinable()) return;
    over_ = true;
    Wake();
    thread_.join();
}

void Alarm::Wake() {
    winapi::SetEvent(wake_.get());
}

void Alarm::AwaitRound() {
    const std::uint32_t earlier = begun_;
    Wake();
    // A round already under way may have missed the caller's change. If 5 have begun, only the end
    // of the 6th suffices.
    for (std::uint32_t ended = ended_; ended <= earlier; ended = ended_) ended_.wait(ended);
}

void Alarm::Run() {
    while (!over_) {
        tuva::DateTime next;
        ++begun_;
        std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { next = action_(); });
        ++ended_;
        ended_.notify_all();
        winapi::WaitForSingleObject(wake_.get(), MillisecondsUntil(next));
    }
}

}  // namespace host
