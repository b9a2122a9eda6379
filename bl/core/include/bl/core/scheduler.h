// Work at a time of the wall clock, also over restarts. In a logic that Requires<IScheduler> and is
// CreatedBy<IScheduledEvent>:
//
//   Get<IScheduler>().Add(Schedule(kCleanUp, "CleanUp").StartAfter(1min).Every(24h));
//
//   tuva::result_t OnScheduledEvent(std::uint32_t id) override { if (id == kCleanUp) ... }
//
// What was missed, because the machine slept, the clock jumped or the product was down, fires once. Tests use
// testing/schedule_test.h.
#pragma once

#include <chrono>

#include "ostrel/message.h"
#include "ostrel/records/schedule.h"
#include "tuva/events.h"

namespace product_platform {

// Without a period it fires once, and at once when its time has passed. With a period it fires until it is
// removed; a first run a second or more ago then moves forward by whole periods.
class Schedule {
public:
    using Duration = std::chrono::duration<std::int64_t, std::ratio<1, tuva::DateTime::kPerSecond>>;

    Schedule(std::uint32_t id, std::string_view name);

    Schedule& StartAt(tuva::DateTime utc);
    // At the end of a second: schedules count whole ones, and may fire in the second before their time.
    Schedule& NotBefore(tuva::DateTime utc);
    Schedule& OnceAfter(Duration delay);
    Schedule& StartAfter(Duration delay) { return OnceAfter(delay); }

    Schedule& Every(Duration period);                           // in whole minutes, rounded up
    Schedule& RepeatEverySeconds(std::chrono::seconds period);  // goes before Every

    Schedule& WhenOnline();      // stays due until the Internet is there
    Schedule& MakePersistent();  // may be added while the product stops
    Schedule& ClearSingleRun();

    const ost::ScheduleSettings& settings() const { return settings_; }

private:
    ost::ScheduleSettings settings_;
};

struct ScheduleInfo {
    std::uint32_t id = 0;
    ost::MessageClass classId{};  // of its owner; the module's own is Schedules
    tuva::string8_t name;
    tuva::DateTime nextRunTimeUTC;
};

// An unknown schedule gives 0x8000004C.
struct IScheduler : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD802FAB0};

    virtual std::uint32_t HashName(const char* name) = 0;  // an id for it; 0 for null
    // Without settings it only tells whether the schedule exists.
    virtual tuva::result_t Get(std::uint32_t id, ost::ScheduleSettings* settings) = 0;
    // These two replace a schedule of the same id. 1: not set, because the product stops.
    virtual tuva::result_t Add(const Schedule& schedule) = 0;
    virtual tuva::result_t Set(std::uint32_t id, const ost::ScheduleSettings& settings, const char* name) = 0;
    virtual tuva::result_t Remove(std::uint32_t id) = 0;

    // The rest is about the schedules of every owner.
    virtual tuva::result_t SetEnabled(bool enabled) = 0;
    virtual std::uint32_t GetFrequency() = 0;  // milliseconds between looks; the failure when not available
    virtual tuva::result_t SetFrequency(std::uint32_t milliseconds) = 0;
    virtual bool IsAvailable() = 0;
    virtual tuva::result_t GetAll(tuva::vector_t<ScheduleInfo>& schedules) = 0;  // appends
    // Moves the next run to ten seconds from now, or to the given delay.
    virtual tuva::result_t ChangeScheduleParameters(ost::MessageClass classId, std::uint32_t id) = 0;
    virtual tuva::result_t ChangeScheduleParameters(ost::MessageClass classId, std::uint32_t id,
                                                    std::uint32_t milliseconds) = 0;

    bool Exists(std::uint32_t id) { return tuva::Succeeded(Get(id, nullptr)); }
};

// Every subscriber hears of every schedule. None fires once the product stops.
struct IScheduledEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7179329B};
    virtual tuva::result_t OnScheduledEvent(std::uint32_t id) = 0;
};

}  // namespace product_platform
