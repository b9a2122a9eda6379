// Waits on its own thread until the troubleshooter exits, and reports when the session's time is over.
#pragma once

#include "troubleshoot_runner.h"
#include "tuva/windows/sync.h"
#include "winapi/time.h"

namespace bl::support {

inline constexpr std::uint32_t kSessionSeconds = 43'200;
inline constexpr winapi::DWORD kSessionMilliseconds = kSessionSeconds * 1000;

// The owner must guard all calls with its own lock, except for `Join`.
class SessionWaiter {
public:
    using Process = TroubleshootRunner::Process;
    using DWORD = winapi::DWORD;

    // Called on the waiter's thread.
    struct Listener {
        virtual void OnTroubleshooterExit(const Process& process) = 0;
        // Called after `limit` milliseconds or more. Returns how long to wait next.
        virtual DWORD OnWaitTimedOut(DWORD limit) = 0;
        virtual void OnWaitFailed() = 0;

    protected:
        ~Listener() = default;
    };

    SessionWaiter(tuva::ITracer* tracer, tuva::IEnvironment* environment, Listener& listener);

    bool isWaiting() const { return waiting_; }
    bool isClosed() const { return closed_; }

    void Start(const Process& process, DWORD milliseconds);
    // Restarts a running wait with the time limit of a new session.
    void CountAnew() { tuva::Check(newSession_.Set()); }
    bool IsToCountAnew() const;
    // Returns false if nothing was waiting.
    bool Stop();
    // The owner must not start a wait afterwards. Returns false if it was closed already.
    bool Close() { return !std::exchange(closed_, true); }
    void Join() { thread_.Join(); }

    // --- The time since the last `Start` or `RestartClock`
    void RestartClock() { startTick_ = winapi::GetTickCount64(); }
    std::uint32_t SecondsSpent() const {
        return static_cast<std::uint32_t>((winapi::GetTickCount64() - startTick_) / 1000);
    }

    // --- The event that tells the troubleshooter that the time is over
    tuva::result_t TellTimeout() { return timeout_.Set(); }
    tuva::result_t TakeTimeoutBack() { return timeout_.Reset(); }

private:
    tuva::result_t CreateTimeoutEvent(tuva::IEnvironment* environment);
    void Wait(const Process& process, DWORD limit);

    tuva::ITracer* const tracer_;
    Listener& listener_;
    tuva::windows::Event timeout_, stop_, newSession_;
    std::uint64_t startTick_ = 0;  // uptime in milliseconds
    bool waiting_ = false, closed_ = false;
    tuva::windows::Thread thread_;
};

}  // namespace bl::support
