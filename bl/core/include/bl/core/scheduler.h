// Schedules work by wall-clock time, even across restarts. In a logic that Requires<IScheduler> and is
// CreatedBy<IScheduledEvent>:
//
//   Get<IScheduler>().Add(Schedule(kCleanUp, "CleanUp").StartAfter(1min).Every(24h));
//
//   tuva::result_t OnScheduledEvent(std::uint32_t id) override { if (id == kCleanUp) ... }
//
// A schedule that missed runs, because the machine slept, the clock jumped, or the product was down, fires
// once. Tests use testing/schedule_test.h.
#pragma once

#include <chrono>

#include "ostrel/message.h"
#include "ostrel/records/schedule.h"
#include "tuva/events.h"

namespace product_platform {

// Without a period, a schedule fires once, immediately if its time has passed. With a period, it fires until
// removed; if the first run is a second or more in the past, it moves forward by whole periods.
class Schedule {
public:
    using Duration = std::chrono::duration<std::int64_t, std::ratio<1, tuva::DateTime::kPerSecond>>;

    Schedule(std::uint32_t id, std::string_view name);

    Schedule& StartAt(tuva::DateTime utc);
    // Rounds up to a whole second.
    Schedule& NotBefore(tuva::DateTime utc);
    Schedule& OnceAfter(Duration delay);
    Schedule& StartAfter(Duration delay) { return OnceAfter(delay); }

    Schedule& Every(Duration period);                           // rounded up to whole minutes
    Schedule& RepeatEverySeconds(std::chrono::seconds period);  // takes precedence over Every

    Schedule& WhenOnline();
    Schedule& MakePersistent();  // can also be added while the product stops
    Schedule& ClearSingleRun();

    const ost::ScheduleSettings& settings() const { return settings_; }

private:
    ost::ScheduleSettings settings_;
};

struct ScheduleInfo {
    std::uint32_t id = 0;
    ost::MessageClass classId{};  // owner; MessageClass::Schedules for this module
    tuva::string8_t name;
    tuva::DateTime nextRunTimeUTC;
};

// Functions return 0x8000004C for an unknown schedule.
struct IScheduler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD802FAB0};

    virtual std::uint32_t HashName(const char* name) = 0;  // returns an ID, or 0 for null
    // If `settings` is null, only checks whether the schedule exists.
    virtual tuva::result_t Get(std::uint32_t id, ost::ScheduleSettings* settings) = 0;
    // Add and Set replace a schedule with the same ID. They return 1 if the stop prevents this.
    virtual tuva::result_t Add(const Schedule& schedule) = 0;
    virtual tuva::result_t Set(std::uint32_t id, const ost::ScheduleSettings& settings, const char* name) = 0;
    virtual tuva::result_t Remove(std::uint32_t id) = 0;

    // The virtual functions below apply to all owners' schedules.
    virtual tuva::result_t SetEnabled(bool enabled) = 0;
    virtual std::uint32_t GetFrequency() = 0;  // milliseconds between checks, or a failure code
    virtual tuva::result_t SetFrequency(std::uint32_t milliseconds) = 0;
    virtual bool IsAvailable() = 0;
    virtual tuva::result_t GetAll(tuva::vector_t<ScheduleInfo>& schedules) = 0;  // appends to the list
    // Moves the next run to ten seconds from now, or to the given delay. If the period isn't longer than
    // that, the schedule may run earlier.
    virtual tuva::result_t ChangeScheduleParameters(ost::MessageClass classId, std::uint32_t id) = 0;
    virtual tuva::result_t ChangeScheduleParameters(ost::MessageClass classId, std::uint32_t id,
                                                    std::uint32_t milliseconds) = 0;

    bool Exists(std::uint32_t id) { return tuva::Succeeded(Get(id, nullptr)); }
};

// Every subscriber receives all schedules. None fires while the product stops.
struct IScheduledEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7179329B};
    virtual tuva::result_t OnScheduledEvent(std::uint32_t id) = 0;
};

}  // namespace product_platform
