#include "update_schedules.h"

#include "bl/agreements/agreements_service.h"
#include "switches.h"

namespace bl::product_update {
namespace {

using namespace std::chrono_literals;
using product_platform::Schedule;
using tuva::DateTime;

// Delays come from announcements, and must not overflow.
DateTime After(DateTime time, Schedule::Duration delay) {
    constexpr Schedule::Duration kLongest = std::chrono::years(100);
    return DateTime(time.ticks() + std::min(delay, kLongest).count());
}
Schedule::Duration Days(std::uint32_t count) {
    return std::chrono::days(std::min(count, 100'000u));
}

}  // namespace

void UpdateSchedules::CreateFirstNotification(std::uint32_t loadBalance, std::int64_t firstStart) {
    RemoveNotifications();
    const std::uint32_t shift = loadBalance > 1 ? GetPcIdHash(locator_) % loadBalance : 0;
    const DateTime now = DateTime::Now();
    DateTime time = After(now, Days(shift));

    // If the clock was wrong at the first start, the update must not wait for years.
    const DateTime started =
        DateTime::FromEpochSeconds(std::clamp<std::int64_t>(firstStart, 0, now.ToEpochSeconds()));
    TUVA_TRACE(tracer_, 700) << "First start time: " << started << ", first ntf time: " << time;
    if (const DateTime earliest = After(started, Days(1)); earliest > time) {
        time = earliest;
        TUVA_TRACE(tracer_, 700) << "Shifted due to first start time, new time: " << time;
    }
    TUVA_TRACE(tracer_, 700) << "load balance: " << loadBalance << ", calculated shift days: " << shift;
    Set(kFirstNotification, "ProductUpdateFirstNotificationSchedule", time);
}

void UpdateSchedules::CreateRemindMeLater(std::uint32_t days) {
    RemoveNotifications();
    const Schedule::Duration delay = IsProductUpdateTestMode(locator_) ? 1min : Days(days);
    Set(kRemindMeLater, "ProductUpdateRemindMeLaterSchedule", After(DateTime::Now(), delay));
}

void UpdateSchedules::CreateReloadDistributive() {
    const Schedule::Duration delay = IsProductUpdateTestMode(locator_) ? 1min : 180min;
    Set(kReloadDistributive, "ProductUpdateReloadDistributiveSchedule", After(DateTime::Now(), delay));
}

void UpdateSchedules::CreateStartInstall() {
    RemoveNotifications();
    std::ignore = scheduler_.Add(Schedule(kStartInstall, "ProductUpdateStartInstallScheduleName")
                                     .OnceAfter(IsProductUpdateTestMode(locator_) ? 1min : 30min)
                                     .Every(GetProductUpdateStartDelay(locator_)));
}

void UpdateSchedules::CreateSystemState() {
    const std::chrono::minutes period = IsProductUpdateTestMode(locator_) ? 1min : 60min;
    std::ignore = scheduler_.Add(Schedule(kSystemState, "ProductUpdateUpdSysStateSchedule")
                                     .OnceAfter(period)
                                     .RepeatEverySeconds(period));
}

// Persistent, because the transition to `Stopped` also creates it, while the product stops.
void UpdateSchedules::CreateHangDetection() {
    if (!agreements::IsEulaAccepted(locator_)) {
        TUVA_TRACE(tracer_, 700) << "CreateHangDetectionSchedule: skip because EULA not accepted";
        return;
    }
    std::ignore = scheduler_.Add(Schedule(kHangDetection, "ProductUpdateTfuHangDetectionSchedule")
                                     .OnceAfter(24h)
                                     .WhenOnline()
                                     .MakePersistent());
}

void UpdateSchedules::CreateDeferredStatistics() {
    std::ignore =
        scheduler_.Add(Schedule(kDeferredStatistics, "ProductUpdateSendStatDeferredSchedule").OnceAfter(60s));
}

void UpdateSchedules::CreateUiStatistics() {
    std::ignore =
        scheduler_.Add(Schedule(kUiStatistics, "ProductUpdateSendUIStatDeferredSchedule").OnceAfter(60s));
}

void UpdateSchedules::CreateOemCheck() {
    constexpr auto kWeek = std::chrono::hours(7 * 24);
    if (Exists(kOemCheck)) return;
    std::ignore = scheduler_.Add(Schedule(kOemCheck, "ProductUpdateOemUpdateCheckVersionSchedule")
                                     .OnceAfter(kWeek)
                                     .Every(kWeek)
                                     .WhenOnline());
}

void UpdateSchedules::CreateSecondStage() {
    if (!Exists(kSecondStage))
        Set(kSecondStage, "ProductUpdateSecondStageSchedule", After(DateTime::Now(), Days(1)));
}

void UpdateSchedules::RemoveNotifications() {
    for (const ScheduleId id :
         {kFirstNotification, kRemindMeLater, kReloadDistributive, kStartInstall, kSystemState})
        Remove(id);
}

bool UpdateSchedules::Exists(ScheduleId id) {
    const bool exists = scheduler_.Exists(id);
    TUVA_TRACE(tracer_, 700) << "Schedule " << tuva::trace::WriteHex32{id} << " exists: " << exists;
    return exists;
}

void UpdateSchedules::Set(ScheduleId id, std::string_view name, DateTime firstRun) {
    tuva::Check(
        scheduler_.Add(Schedule(id, name).StartAt(firstRun).Every(GetProductUpdateStartDelay(locator_))));
}

}  // namespace bl::product_update
