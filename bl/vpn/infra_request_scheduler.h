// When a failed request is repeated: after 50 ms at most, 2.5 s, two minutes, and then after the longest
// delay. Each delay is cut by up to a half at random, so that not all machines come back at once.
#pragma once

#include <chrono>

#include "tuva/datetime.h"
#include "tuva/host/threads.h"
#include "tuva/service_locator.h"

namespace bl::vpn {

// For one thread at a time: the lock of its request guards it.
class InfraRequestScheduler {
public:
    // Throws when there is no timer.
    InfraRequestScheduler(tuva::IServiceLocator& locator, tuva::ITracer* tracer, std::string_view name,
                          tuva::InterfacePtr<tuva::IRunnable> callback,
                          std::chrono::milliseconds maxRequestDelay,
                          std::chrono::milliseconds maxRetriesPeriod);

    // False when no attempt will come: the failures have gone on for too long.
    bool TryToScheduleRequest();
    // The next failure is a first one again.
    void Reset();
    // For good. Waits for an attempt that is running.
    void Stop();

    bool HasAttempts() const { return streak_.attempts != 0; }

private:
    struct Streak {
        tuva::DateTime start = tuva::DateTime::Invalid();
        std::uint32_t attempts = 0;
    };

    std::int64_t MeasureStreak();
    std::uint32_t NextDelay();  // 0: none

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::int64_t maxRequestDelay_, maxRetriesPeriod_;  // milliseconds
    tuva::InterfacePtr<tuva::ITimer> timer_;                 // null once stopped
    tuva::InterfacePtr<tuva::IRunnable> callback_;
    Streak streak_;
};

}  // namespace bl::vpn
