// Schedules of profiles, and those of the scheduler.
#pragma once

#include "ostrel/date_time.h"
#include "ostrel/record.h"
#include "ostrel/string.h"
#include "tuva/vector.h"

namespace ost {

struct ScheduleSettings : Record<ScheduleSettings, 0xE2B80100> {
    std::uint32_t id = 0;
    DateTime firstRunTime = kNoTime;  // local time
    DateTime untilTime = kNoTime;
    DateTime nextRunTime = kNoTime;                             // local time; replaces firstRunTime if set
    std::uint32_t singleRun = 0;                                // not used by the scheduler
    std::uint32_t reserved1 = 0, reserved2 = 0, reserved3 = 0;  // unused parts of the period
    std::uint32_t periodDays = 0, periodHours = 0, periodMinutes = 0, periodSeconds = 0;
    std::uint32_t repeatMinutes = 0;
    std::uint32_t waitForInternet = 0;
    String name;
    std::uint32_t persistent = 0;  // can be added even while the product stops
    std::uint32_t runMissed = 0;
    std::uint32_t reserved4 = 2, reserved5 = 2, reserved6 = 3;
    OST_RECORD(ScheduleSettings, id, firstRunTime, untilTime, nextRunTime, singleRun, reserved1, reserved2,
               reserved3, periodDays, periodHours, periodMinutes, periodSeconds, repeatMinutes,
               waitForInternet, name, persistent, runMissed, reserved4, reserved5, reserved6)
};

// Returns the sum of days, hours, minutes, and seconds, or 0 without a period.
inline std::int64_t PeriodInSeconds(const ScheduleSettings& settings) {
    const std::int64_t hours = std::int64_t{settings.periodDays} * 24 + settings.periodHours;
    return (hours * 60 + settings.periodMinutes) * 60 + settings.periodSeconds;
}

// Data that the scheduler stores for the owner of a schedule.
struct ScheduleParameters : Record<ScheduleParameters, 0x162000, 36> {
    tuva::vector_t<std::uint8_t> data;
    OST_RECORD(ScheduleParameters, data)
};

enum class ScheduleMode : std::uint32_t { ByHand = 0, ByTime = 1, Automatic = 2 };

// The schedule in a profile.
struct cTaskSchedule : Record<cTaskSchedule, 0xE2B80200, 152> {
    ScheduleMode mode = ScheduleMode::ByHand;
    std::uint32_t type = 2;
    std::uint32_t reserved16 = 0;
    std::uint16_t reserved20 = 1, reserved22 = 1;
    std::uint32_t reserved24 = 1, reserved28 = 1, reserved32 = 1;
    std::uint32_t reserved36 = 0, reserved40 = 0, reserved44 = 0, reserved48 = 0, reserved52 = 0,
                  reserved56 = 0, reserved60 = 0, reserved64 = 1;
    std::uint32_t firstRunTime = 0;  // local time, in seconds since 1970
    std::uint32_t reserved72 = 0, reserved76 = 0, reserved80 = 0, reserved84 = 0, reserved88 = 0;
    std::uint32_t startDelay = 0;  // minutes after the start of the service
    std::uint32_t needsInternet = 0;
    std::uint32_t flags = 0;
    std::uint32_t reserved104 = 3, reserved108 = 2, reserved112 = 2;
    std::uint32_t reserved116 = 0, reserved120 = 0, reserved124 = 0, reserved128 = 0, reserved132 = 0,
                  reserved136 = 0, reserved140 = 0, reserved144 = 0, reserved148 = 0;
    OST_RECORD(cTaskSchedule, mode, type, reserved16, reserved20, reserved22, reserved24, reserved28,
               reserved32, reserved36, reserved40, reserved44, reserved48, reserved52, reserved56, reserved60,
               reserved64, firstRunTime, reserved72, reserved76, reserved80, reserved84, reserved88,
               startDelay, needsInternet, flags, reserved104, reserved108, reserved112, reserved116,
               reserved120, reserved124, reserved128, reserved132, reserved136, reserved140, reserved144,
               reserved148)
};

struct cTaskScheduleExtra : Record<cTaskScheduleExtra, 0x6444D279, 140> {
    std::uint32_t reserved1 = 1;
    tuva::vector_t<std::uint8_t> reserved2, reserved3, reserved4;
    std::uint32_t reserved5 = 3, reserved6 = 2, reserved7 = 2;
    tuva::string16_t reserved8, reserved9;
    tuva::vector_t<std::uint8_t> reserved10;
    OST_RECORD(cTaskScheduleExtra, reserved1, reserved2, reserved3, reserved4, reserved5, reserved6,
               reserved7, reserved8, reserved9, reserved10)
};

}  // namespace ost
