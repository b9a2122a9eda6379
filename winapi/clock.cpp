/*
 * Keeps a system time and an uptime that tests or callers can move. Both are offsets, to which
 * real time is added in running mode; a held clock stands still until it's moved. Advance and
 * SetTime change the offsets under the mutex and release it before Jumped, which locks it again,
 * tells the scheduler and then runs the registered actions.
 */
#include <ctime>

#include "kernel.h"

namespace winapi {
namespace {

constexpr std::uint64_t kUnixEpoch = 116444736000000000;
constexpr std::int64_t kTicksPerHour = 36'000'000'000;
constexpr std::uint64_t kStart = 134120772000000000;  // 2026-01-05 09:00 UTC

}  // namespace

Clock::Clock(ClockMode mode) : mode_(mode) {
    if (mode == ClockMode::Held) {
        systemOffset_ = kStart;
        uptimeOffset_ = kTicksPerHour;
    }
}

std::uint64_t Clock::RealTicks() const {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return kUnixEpoch + std::uint64_t(now.tv_sec) * 10'000'000 + now.tv_nsec / 100;
}

std::uint64_t Clock::Now() const {
    std::scoped_lock lock(mutex_);
    return systemOffset_ + (mode_ == ClockMode::Running ? RealTicks() : 0);
}

Ticks100ns Clock::Uptime() const {
    std::scoped_lock lock(mutex_);
    Ticks100ns uptime{uptimeOffset_};
    if (mode_ == ClockMode::Running)
        uptime += std::chrono::duration_cast<Ticks100ns>(std::chrono::steady_clock::now().time_since_epoch());
    return uptime;
}

void Clock::Advance(Ticks100ns by) {
    {
        std::scoped_lock lock(mutex_);
        systemOffset_ += by.count();
        uptimeOffset_ += by.count();
    }
    Jumped();
}

void Clock::Jumped() {
    Parts().scheduler.TimeMoved();
    std::vector<std::shared_ptr<std::function<void()>>> actions;
    {
        std::scoped_lock lock(mutex_);
        // Locking the weak pointers keeps the actions alive while they run below without the
        // mutex, so they may use the clock themselves.
        for (const auto& action : jumpActions_) actions.push_back(action.lock());
    }
    for (const auto& action : actions)
        if (action) (*action)();
}

// The action stays registered for as long as the caller keeps the returned pointer.
std::shared_ptr<void> Clock::OnJump(std::function<void()> action) {
    auto kept = std::make_shared<std::function<void()>>(std::move(action));
    std::scoped_lock lock(mutex_);
    std::erase_if(jumpActions_, [](const auto& other) { return other.expired(); });
    jumpActions_.push_back(kept);
    return kept;
}

void Clock::SetTime(std::uint64_t now) {
    {
        std::scoped_lock lock(mutex_);
        // Negative if the new time is before the real one: with 1000 real ticks, setting 400
        // stores -600, and Now adds them up to 400.
        systemOffset_ = static_cast<std::int64_t>(now - (mode_ == ClockMode::Running ? RealTicks() : 0));
    }
    Jumped();
}

void Clock::SetTime(const SYSTEMTIME& utc) {
    FILETIME time;
    if (SystemTimeToFileTime(&utc, &time)) SetTime(Ticks(time));
}

void Clock::RestartUptime() {
    // Read before locking, because Uptime takes the same mutex.
    const Ticks100ns uptime = Uptime();
    std::scoped_lock lock(mutex_);
    uptimeOffset_ -= uptime.count();
}

void Clock::AwaitSleepers(int n) {
    Parts().scheduler.AwaitSleepers(n);
}
bool Clock::AwaitIdle(std::u16string_view description, std::chrono::steady_clock::time_point deadline) {
    return Parts().scheduler.AwaitIdle(description, deadline);
}
void Clock::RunThrough(const std::function<void()>& action) {
    Parts().scheduler.RunThrough(action);
}

void Clock::SetZone(const TIME_ZONE_INFORMATION& zone) {
    std::scoped_lock lock(mutex_);
    zone_ = zone;
}

TIME_ZONE_INFORMATION Clock::Zone() const {
    std::scoped_lock lock(mutex_);
    return zone_;
}

}  // namespace winapi
