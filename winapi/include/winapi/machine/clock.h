#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "winapi/machine.h"
#include "winapi/time.h"

namespace winapi {

using Ticks100ns = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;

// System time and uptime. All timeouts of Windows functions count uptime.
class Clock {
public:
    explicit Clock(ClockMode mode);

    std::uint64_t Now() const;  // in 100 ns since 1601, UTC
    Ticks100ns Uptime() const;

    // Advances both times, and wakes threads whose timeouts have expired.
    void Advance(Ticks100ns by);
    // Changes only the system time.
    void SetTime(std::uint64_t now);
    void SetTime(const SYSTEMTIME& utc);
    // Calls `action` after every `Advance` and `SetTime`, until the caller releases the result. A change in
    // progress on another thread may still call it afterwards.
    [[nodiscard]] std::shared_ptr<void> OnJump(std::function<void()> action);

    // Waits until at least n threads wait with a deadline.
    void AwaitSleepers(int n);
    // Waits until all threads with this SetThreadDescription have ended or are blocked. Returns false on
    // timeout.
    bool AwaitIdle(std::u16string_view description, std::chrono::steady_clock::time_point deadline);
    // Runs `action` on a second thread, and advances the clock to each of its deadlines until it returns.
    void RunThrough(const std::function<void()>& action);

    void SetZone(const TIME_ZONE_INFORMATION& zone);
    TIME_ZONE_INFORMATION Zone() const;

    ClockMode mode() const { return mode_; }
    void RestartUptime();

private:
    std::uint64_t RealTicks() const;

    void Jumped();

    const ClockMode mode_;
    mutable std::mutex mutex_;
    std::int64_t systemOffset_ = 0;  // Held: the time itself; Running: offset from the real clock
    std::int64_t uptimeOffset_ = 0;
    TIME_ZONE_INFORMATION zone_{};
    std::vector<std::weak_ptr<std::function<void()>>> jumpActions_;
};

}  // namespace winapi
