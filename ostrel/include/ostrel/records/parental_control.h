// Settings of the profile "ParCtl". Members named "value" are only stored, for the component that enforces
// them.
#pragma once

#include "ostrel/members.h"
#include "ostrel/records/config.h"

namespace ost {

struct ParCtlTimeInterval : Record<ParCtlTimeInterval, 0x0FAD5D00, 20> {
    std::uint32_t value = 0;
    std::uint32_t from = 0, to = 0;  // seconds since midnight
    OST_RECORD(ParCtlTimeInterval, value, from, to)
};

struct ParCtlDaySchedule : Record<ParCtlDaySchedule, 0x0FAD5E00, 44> {
    // Resets the day, and adds one interval from midnight to midnight.
    void SetDefault();

    std::uint32_t value0 = 0;
    tuva::vector_t<ParCtlTimeInterval> intervals;
    std::uint32_t value1 = 0, value2 = 0, value3 = 0, value4 = 0, value5 = 0;
    OST_RECORD(ParCtlDaySchedule, value0, intervals, value1, value2, value3, value4, value5)
};

struct ParCtlWeekSchedule : Record<ParCtlWeekSchedule, 0x0FAD5F00, 316> {
    ParCtlWeekSchedule();  // with default days

    ParCtlDaySchedule day1, day2, day3, day4, day5, day6, day7;
    OST_RECORD(ParCtlWeekSchedule, day1, day2, day3, day4, day5, day6, day7)
};

struct Block16 : Record<Block16, 0xBF8B8900, 24> {
    std::uint64_t low = 0, high = 0;  // not bytes, whose length a file could change
    OST_RECORD(Block16, low, high)
};

// Restrictions for one application.
struct ParCtlAppEntry : Record<ParCtlAppEntry, 0x0FADAF00, 392> {
    std::uint64_t id = 0;  // ID of a HipsApplication
    Block16 block;
    String name;
    std::uint32_t value1 = 0xA7211F00, value2 = 0x563AFF9B, value3 = 0;
    ParCtlWeekSchedule schedule;
    std::uint32_t value4 = 0, value5 = 0;
    OST_RECORD(ParCtlAppEntry, id, block, name, value1, value2, value3, schedule, value4, value5)
};

struct ParCtlUserSettings : Record<ParCtlUserSettings, 0x0FADAB00> {
    tuva::vector_t<std::uint32_t> urlCategories;
    tuva::vector_t<ParCtlAppEntry> restrictions;
    OST_RECORD(ParCtlUserSettings, urlCategories, restrictions)
};

// Base of settings that are different for each user.
struct MultiUserSettings : Record<MultiUserSettings, 0x500, 0, TaskSettings> {
    virtual TypeId GetUserSettingsType() const { return kAnyType; }

    NamedRecords users;
    OST_RECORD(MultiUserSettings, users)
};

struct ParCtlSettings : Record<ParCtlSettings, 0x0FADAC00, 0, MultiUserSettings> {
    TypeId GetUserSettingsType() const override { return ParCtlUserSettings::kTypeId; }

    OST_RECORD(ParCtlSettings)
};

}  // namespace ost
