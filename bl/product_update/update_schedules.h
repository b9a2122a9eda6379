// Schedules for the steps of an update.
#pragma once

#include "bl/core/scheduler.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

enum ScheduleId : std::uint32_t {
    kFirstNotification = 0xF46C0B9C,
    kRemindMeLater = 0x7858E01B,
    kReloadDistributive = 0x073F0574,
    kStartInstall = 0x32B57E41,
    kSystemState = 0x111F36DD,  // checks whether the machine is ready; repeats until removed
    kHangDetection = 0x73A386F6,
    kDeferredStatistics = 0xD7BF4AEE,
    kUiStatistics = 0x172BE923,
    kOemCheck = 0x53BD154F,
    kSecondStage = ost::HashName("ProductUpdateSecondStageSchedule"),
};

class UpdateSchedules {
public:
    UpdateSchedules(product_platform::IScheduler& scheduler, tuva::IServiceLocator& locator,
                    tuva::ITracer* tracer)
        : scheduler_(scheduler), locator_(locator), tracer_(tracer) {}

    // These replace the first five schedules. Installations spread their first notification over
    // `loadBalance` days, but wait at least a day after `firstStart`, in seconds since 1970.
    void CreateFirstNotification(std::uint32_t loadBalance, std::int64_t firstStart);
    void CreateRemindMeLater(std::uint32_t days);
    void CreateStartInstall();
    // These leave other schedules alone.
    void CreateReloadDistributive();
    void CreateSystemState();
    void CreateHangDetection();
    void CreateDeferredStatistics();
    void CreateUiStatistics();
    // These do nothing if their schedule exists.
    void CreateOemCheck();     // weekly
    void CreateSecondStage();  // deadline for the new version to start

    void Remove(ScheduleId id) { std::ignore = scheduler_.Remove(id); }
    void RemoveNotifications();  // the first five
    bool Exists(ScheduleId id);

private:
    using Duration = product_platform::Schedule::Duration;
    // Adds a repeating schedule, in case an event gets lost.
    void Set(ScheduleId id, std::string_view name, tuva::DateTime firstRun);

    product_platform::IScheduler& scheduler_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
};

}  // namespace bl::product_update
