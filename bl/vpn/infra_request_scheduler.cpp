/*
 * Computes growing, randomized delays for retrying a failed request, and sets a timer that runs
 * the given callback after each. The state is a streak of failures: its start limits how long
 * retries go on, and its number of attempts determines the next delay. Each transient failure
 * extends the streak, and `Reset` ends it after a success. `Stop` is final, because it gives up
 * the timer.
 */
#include "infra_request_scheduler.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <random>

#include "tuva/expect.h"

namespace bl::vpn {
namespace {

constexpr std::int64_t kBase = 50;  // milliseconds
// Keeps the power within 64 bits: 50^5 is 312,500,000, but 50^12 wouldn't fit.
constexpr std::uint32_t kMaxExponent = 5;
constexpr std::int64_t kTicksPerMillisecond = tuva::DateTime::kPerSecond / 1000;
constexpr std::int64_t kMinute = 60'000;

// Both bounds are included. All schedulers share the generator while their requests have separate
// locks, so it needs a mutex of its own.
std::int64_t RandomUpTo(std::int64_t most) {
    static std::mutex mutex;
    static std::mt19937 generator(
        static_cast<std::uint32_t>(std::chrono::steady_clock::now().time_since_epoch().count()));
    std::scoped_lock lock(mutex);
    return std::uniform_int_distribution<std::int64_t>(0, most)(generator);
}

}  // namespace

InfraRequestScheduler::InfraRequestScheduler(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                             std::string_view name,
                                             tuva::InterfacePtr<tuva::IRunnable> callback,
                                             std::chrono::milliseconds maxRequestDelay,
                                             std::chrono::milliseconds maxRetriesPeriod)
    : tracer_(tuva::MakePrefixedTracer(tuva::InterfacePtr(tracer),
                                       "[InfraRequestScheduler][" + std::string(name) + "]")),
      maxRequestDelay_(maxRequestDelay.count()),
      maxRetriesPeriod_(maxRetriesPeriod.count()),
      callback_(std::move(callback)) {
    TUVA_TRACE(tracer_.get(), 700) << "Create scheduler MaxRequestDelay = " << maxRequestDelay_ / kMinute
                                   << "min MaxRetriesPeriod = " << maxRetriesPeriod_ / kMinute << "min";
    tuva::Check(tuva::GetInterfaceNoThrow(locator, timer_));
}

bool InfraRequestScheduler::TryToScheduleRequest() {
    if (!timer_) return false;
    const std::uint32_t delay = NextDelay();
    return delay != 0 && Succeeded(tuva::TraceFailure(tracer_.get(), timer_->Set(callback_.get(), delay),
                                                      "m_timer->Set(m_callback, delay)"));
}

void InfraRequestScheduler::Reset() {
    TUVA_TRACE(tracer_.get(), 800) << "Reset schedule";
    streak_ = {};
    if (timer_)
        std::ignore =
            tuva::TraceFailure(tracer_.get(), timer_->Cancel(callback_.get()), "m_timer->Cancel(m_callback)");
}

void InfraRequestScheduler::Stop() {
    if (!timer_ || Failed(tuva::TraceFailure(tracer_.get(), timer_->CancelAndWait(callback_.get()),
                                             "m_timer->CancelAndWait(m_callback)")))
        return;
    // Released only after the wait succeeded. Without a timer, `TryToScheduleRequest` returns
    // false.
    timer_.reset();
    callback_.reset();
}

// Returns the milliseconds since the streak began. Restarts it if the clock was set back before that.
std::int64_t InfraRequestScheduler::MeasureStreak() {
    const tuva::DateTime now = tuva::DateTime::Now();
    if (!streak_.start.IsValid() || now < streak_.start) {
        // Also sets the attempts to zero, so the restarted streak begins with the shortest delay.
        streak_ = {.start = now};
        TUVA_TRACE(tracer_.get(), 700) << "Start time is " << now;
    }
    return static_cast<std::int64_t>(now.ticks() - streak_.start.ticks()) / kTicksPerMillisecond;
}

std::uint32_t InfraRequestScheduler::NextDelay() {
    // Measure before counting the attempt, because a restart of the streak would erase it.
    const std::int64_t rest = maxRetriesPeriod_ - MeasureStreak();
    if (rest <= 0) {
        TUVA_TRACE(tracer_.get(), 700) << "Maximum retries period reached";
        return 0;
    }
    const std::uint32_t exponent = std::min(++streak_.attempts, kMaxExponent);
    // With a longest delay of 600,000 ms, attempt 2 gives a half of 1,250 and thus 1,250 to 2,500
    // ms. Attempt 4 would give 6,250,000, is capped, and yields 300,000 to 600,000 ms.
    const auto half = std::min(static_cast<std::int64_t>(std::pow(kBase, exponent)), maxRequestDelay_) / 2;
    const std::int64_t delay = std::min(half + RandomUpTo(half), rest);
    TUVA_TRACE(tracer_.get(), 700) << "Next request delay (ms) = " << delay;
    // If less than 25 ms of the period are left, the delay is below the lower bound, and there is
    // no retry.
    const bool isInBounds = tuva::Expect(tracer_.get(), delay >= kBase / 2 && delay <= maxRequestDelay_,
                                         "delay >= Base / 2 && delay <= m_maxRequestDelay");
    return isInBounds ? static_cast<std::uint32_t>(delay) : 0;
}

}  // namespace bl::vpn
