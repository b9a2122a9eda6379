// Schedules retries of a failed request: after up to 50 ms, 2.5 s, 125 s, and then the longest delay. Delays
// are cut at random by up to half, so that not all machines retry at the same time.
#pragma once

#include <chrono>

#include "tuva/datetime.h"
#include "tuva/host/threads.h"
#include "tuva/service_locator.h"

namespace bl::vpn {

// Not thread-safe: guarded by the lock of its request. Don't hold that lock during `Stop`, because a running
// retry needs it.
class InfraRequestScheduler {
public:
    // Throws if there is no timer.
    InfraRequestScheduler(tuva::IServiceLocator& locator, tuva::ITracer* tracer, std::string_view name,
                          tuva::InterfacePtr<tuva::IRunnable> callback,
                          std::chrono::milliseconds maxRequestDelay,
                          std::chrono::milliseconds maxRetriesPeriod);

    // Returns false if no retry follows, for example after failing for too long.
    bool TryToScheduleRequest();
    // Cancels the next retry, and forgets earlier failures.
    void Reset();
    // Ends all retries, and waits for a running one.
    void Stop();

    bool HasAttempts() const { return streak_.attempts != 0; }

private:
    struct Streak {
        tuva::DateTime start = tuva::DateTime::Invalid();
        std::uint32_t attempts = 0;
    };

    std::int64_t MeasureStreak();
    std::uint32_t NextDelay();  // 0: no retry

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::int64_t maxRequestDelay_, maxRetriesPeriod_;  // milliseconds
    tuva::InterfacePtr<tuva::ITimer> timer_;                 // null after `Stop`
    tuva::InterfacePtr<tuva::IRunnable> callback_;
    Streak streak_;
};

}  // namespace bl::vpn
