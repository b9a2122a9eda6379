// Waits beside the logic for the end of the troubleshooter and of the session's time.
#pragma once

#include "troubleshoot_runner.h"
#include "tuva/windows/sync.h"
#include "winapi/time.h"

namespace bl::support {

inline constexpr std::uint32_t kSessionSeconds = 43'200;
inline constexpr winapi::DWORD kSessionMilliseconds = kSessionSeconds * 1000;

// Its owner keeps the calls apart by a lock of his, and joins the thread outside of it.
class SessionWaiter {
public:
    using Process = TroubleshootRunner::Process;
    using DWORD = winapi::DWORD;

    // On the waiter's thread.
    struct Listener {
        virtual void OnTroubleshooterExit(const Process& process) = 0;
        // After so many milliseconds; answers how many to wait next.
        virtual DWORD OnWaitTimedOut(DWORD limit) = 0;
        virtual void OnWaitFailed() = 0;

    protected:
        ~Listener() = default;
    };

    SessionWaiter(tuva::ITracer* tracer, tuva::IEnvironment* environment, Listener& listener);

    bool isWaiting() const { return waiting_; }
    bool isClosed() const { return closed_; }

    void Start(const Process& process, DWORD milliseconds);
    // Tells one that waits already to count anew.
    void CountAnew() { tuva::Check(newSession_.Set()); }
    bool IsToCountAnew() const;
    // False when none waited.
    bool Stop();
    // No waiter is started any more. False when it is so already.
    bool Close() { return !std::exchange(closed_, true); }
    void Join() { thread_.Join(); }

    // --- The time spent, since the last of these and of the starts
    void RestartClock() { startTick_ = winapi::GetTickCount64(); }
    std::uint32_t SecondsSpent() const {
        return static_cast<std::uint32_t>((winapi::GetTickCount64() - startTick_) / 1000);
    }

    // --- What the troubleshooter sees when the time is over
    tuva::result_t TellTimeout() { return timeout_.Set(); }
    tuva::result_t TakeTimeoutBack() { return timeout_.Reset(); }

private:
    tuva::result_t CreateTimeoutEvent(tuva::IEnvironment* environment);
    void Wait(const Process& process, DWORD limit);

    tuva::ITracer* const tracer_;
    Listener& listener_;
    tuva::windows::Event timeout_, stop_, newSession_;
    std::uint64_t startTick_ = 0;  // milliseconds of uptime
    bool waiting_ = false, closed_ = false;
    tuva::windows::Thread thread_;
};

}  // namespace bl::support
