// Schedules: the one in a profile, and those that the scheduler keeps.
#pragma once

#include <vector>

#include "ostrel/date_time.h"
#include "ostrel/record.h"
#include "ostrel/string.h"

namespace ost {

struct ScheduleSettings : Record<ScheduleSettings, 0xE2B80100> {
    std::uint32_t id = 0;
    DateTime firstRunTime = kNoTime;  // local
    DateTime untilTime = kNoTime;
    DateTime nextRunTime = kNoTime;                             // local, kept by the scheduler
    std::uint32_t singleRun = 0;                                // has no effect on a schedule with a period
    std::uint32_t reserved1 = 0, reserved2 = 0, reserved3 = 0;  // count as parts of the period
    std::uint32_t periodDays = 0, periodHours = 0, periodMinutes = 0, periodSeconds = 0;
    std::uint32_t repeatMinutes = 0;
    std::uint32_t waitForInternet = 0;
    String name;
    std::uint32_t persistent = 0;  // may be set while the product stops
    std::uint32_t runMissed = 0;
    std::uint32_t reserved4 = 2, reserved5 = 2, reserved6 = 3;
    OST_RECORD(ScheduleSettings, id, firstRunTime, untilTime, nextRunTime, singleRun, reserved1, reserved2,
               reserved3, periodDays, periodHours, periodMinutes, periodSeconds, repeatMinutes,
               waitForInternet, name, persistent, runMissed, reserved4, reserved5, reserved6)
};

// Kept with a schedule for whoever set it.
struct ScheduleParameters : Record<ScheduleParameters, 0x162000, 36> {
    std::vector<std::uint8_t> data;
    OST_RECORD(ScheduleParameters, data)
};

}  // namespace ost
