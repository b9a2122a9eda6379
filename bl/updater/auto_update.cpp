// Plans the updater's next run. The task manager requests the time whenever it arms the task's schedule. When
// the time has to change, this logic modifies the schedule, so that the task manager requests it again.
//
// That request comes on the same thread, which may hold the lock of the product's states. Therefore,
// `generalLock_` is held only to access members.
#include "bl/updater/auto_update.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/product_states.h"
#include "bl/updater/update_state.h"
#include "bl/updater/updater_events.h"
#include "tuva/bool_text.h"
#include "tuva/datetime_text.h"
#include "tuva/expect.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/idle_state.h"
#include "tuva/host/power.h"
#include "tuva/windows/environment.h"
#include "updater_task.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using ost::ScheduleMode;
using tuva::DateTime;
using tuva::FormatDateTime;
using tuva::result_t;
using Subscribers = tuva::EventSource<IAutoUpdateEventsSubscription>;

constexpr char kUpdateNotAuto[] = "UpdateNotAuto";
constexpr std::uint32_t kDefaultStartDelay = 15;  // minutes
constexpr std::uint32_t kTouched = 0x4;           // a flag of the schedule without a meaning

// Adding any 32-bit number of minutes to a past time doesn't overflow.
constexpr std::uint64_t kPerMinute = 60 * DateTime::kPerSecond;

// Uses the current UTC offset. Limits the time to the schedule's 32 bits, in which 0 means "never".
std::uint32_t ToLocalUnixTime(DateTime time) {
    const DateTime now = DateTime::Now();
    const std::int64_t offset =
        ost::SecondsBetween(ost::DateTimeFromDateTime(now), ost::ToSchedulerTime(now)) / 60 * 60;
    return static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(time.ToEpochSeconds() + offset, 1, UINT32_MAX));
}

bool IsOnInternet(const ost::UpdateSourceRecord& source) {
    using enum ost::UpdateProtocol;
    return source.protocol == Plain || source.protocol == Maker || source.protocol == Secured;
}

class AutoUpdate final
    : public Logic<
          AutoUpdate, ManagedByHost, WithPipeline,
          Requires<IBl, IUpdateState, IProductStateWriter, IUpdateController>,
          Uses<tuva::IIdleState, tuva::IAVBasesInfoProvider2>,
          Serves<IAutoUpdate, Subscribers, IAutoUpdateInfo, IAutoUpdateConstruct, IAutoUpdateSettings>,
          Listens<tuva::IBasesTypeEvents, ::updater::IUpdateProcessEvents, IProfileModifiedEvent>,
          Follows<tuva::ISystemPowerEvents>,
          CreatedBy<IUpdaterScheduleEvent, IUpdateStateChangedEvent, IProfileSettingsChangedEvent,
                    IStartupDelayedEvent, ITaskStartingEvent, ICustomizeSettingsEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kAutoUpdateClass;
    static constexpr char kName[] = "AutoUpdate";

    explicit AutoUpdate(Context context) : Logic(std::move(context)) {
        std::ignore = Logic::Subscribe<tuva::IBasesTypeEvents>();
    }

    // --- Settings

    result_t Construct(const AutoUpdateSettings* settings) override {
        if (!TUVA_EXPECT(tracer(), settings != nullptr)) return tuva::eInvalidArgument;
        std::scoped_lock lock(generalLock_);
        settings_ = *settings;
        return tuva::sOk;
    }
    result_t SetSettings(const AutoUpdateSettings* settings) override {
        const result_t result = Construct(settings);
        if (Succeeded(result)) std::ignore = RescheduleAutoUpdate();  // the settings apply even if this fails
        return result;
    }
    result_t GetSettings(AutoUpdateSettings* settings) override {
        if (!TUVA_EXPECT(tracer(), settings != nullptr)) return tuva::eInvalidArgument;
        *settings = Settings();
        return tuva::sOk;
    }

    // Changes the stored settings, which the host then passes to SetSettings.
    result_t NotifyUpdateAutoPeriod(const UpdatePeriods& periods) override {
        TUVA_TRACE(tracer(), 700) << "NotifyUpdateAutoPeroid successPeriod: " << periods.successPeriod
                                  << " failurePeriod: " << periods.failurePeriod;
        AutoUpdateSettings settings = Settings();
        const bool same = periods.successPeriod == settings.successPeriod &&
                          periods.failurePeriod == settings.failurePeriod;
        if (periods.successPeriod == 0 || periods.failurePeriod == 0 || !settings.followUpdaterPeriods ||
            same)
            return tuva::sOk;
        settings.successPeriod = periods.successPeriod;
        settings.failurePeriod = periods.failurePeriod;
        return Guarded([&] {
            PushTask([this, settings] {
                tuva::SetServiceSettings(*context().locator, kAutoUpdateService, settings);
            });
        });
    }

    // --- Queries

    result_t GetSuccessPeriod(std::uint32_t& minutes) override {
        return minutes = Settings().successPeriod, tuva::sOk;
    }
    result_t GetFailurePeriod(std::uint32_t& minutes) override {
        return minutes = Settings().failurePeriod, tuva::sOk;
    }
    result_t SetHandlesReducedBases(bool handles) override {
        return handlesReducedBases_ = handles, tuva::sOk;
    }

    result_t IsIdleUpdateNeeded() override {
        return Guarded([&] {
            ost::cTaskSchedule schedule;
            if (const result_t read = TUVA_TRY(tracer(), ReadUpdaterProfile(*context().locator, schedule));
                Failed(read))
                return read;
            if (schedule.mode != ScheduleMode::Automatic) {
                TUVA_TRACE(tracer(), 700) << "Idle update isn't needed: update schedule isn't automatic";
                return tuva::sFalse;
            }
            ost::ScheduleSettings armed;
            if (const result_t read = TUVA_TRY(tracer(), ReadUpdaterProfile(*context().locator, armed));
                Failed(read))
                return read;
            const DateTime now = DateTime::Now(), planned = ost::FromSchedulerTime(armed.nextRunTime);
            TUVA_TRACE(tracer(), 700) << "CurrentTime = " << FormatDateTime(now)
                                      << " ScheduleUpdateTime = " << FormatDateTime(planned);
            return now >= planned ? tuva::sOk : tuva::sFalse;
        });
    }

    result_t IsUpdateAuto(bool& isAuto) override {
        return Guarded([&] {
            if (!autoStateKnown_) RefreshAutoState();
            isAuto = !Get<IProductStateWriter>().IsSet(kUpdateNotAuto);
        });
    }

    // --- Events of the task manager

    result_t OnCustomizeSettings(std::string_view profile, ost::Serializable& settings, std::int32_t,
                                 ost::CustomizeReason reason, void*) override {
        auto* const schedule = ost::Cast<ost::cTaskSchedule>(&settings);
        if (!schedule || reason == ost::CustomizeReason::Run || profile != kUpdaterTask) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Updater settings customized";
        return Guarded([&] {
            schedule->needsInternet = NeedsInternet();
            if (schedule->mode == ScheduleMode::Automatic) Plan(*schedule);
        });
    }

    // Denies only scheduled runs.
    result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) override {
        if (!task.name.Equals(kUpdaterTask) || !start || !start->scheduled) return tuva::sOk;
        const Power power = CurrentPower();
        if (power.saving) {
            TUVA_TRACE(tracer(), 700) << "Sleep mode: deny start";
            return tuva::eOperationCancelled;
        }
        if (!power.resumeTime.IsValid()) return tuva::sOk;
        const DateTime now = DateTime::Now();
        if (now < power.resumeTime) {
            TUVA_TRACE(tracer(), 700) << "Current time is less than last resume time, allow update";
            return tuva::sOk;
        }
        if (now.ticks() - power.resumeTime.ticks() >= StartDelay()) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Deny Updater start, not enough time passed since OS start";
        std::ignore =
            PushSequentialTask("RescheduleAutoUpdate", [this] { std::ignore = RescheduleAutoUpdate(); });
        return tuva::eOperationCancelled;
    }

    result_t OnProfileSettingsChanged(const ost::cProfileBase& profile) override {
        if (!profile.name.Equals(kUpdaterTask)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Updater settings changed";
        return RescheduleAutoUpdate();
    }

    result_t OnProfileModified(const ost::cProfileBase& profile) override {
        if (!profile.name.Equals(kUpdaterTask)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Updater profile modified";
        return Guarded([&] { RefreshAutoState(); });
    }

    // --- Other events that change the next run

    result_t OnStartupDelayed() override {
        if (started_.exchange(true)) return tuva::sOk;
        return Guarded([&] {
            tuva::Check(Logic::Subscribe<::updater::IUpdateProcessEvents>());
            std::ignore = Logic::Subscribe<IProfileModifiedEvent>();
            RefreshAutoState();
            return RescheduleAutoUpdate();
        });
    }

    result_t OnUpdateStarted() override { return tuva::sOk; }
    result_t OnComponentsUpdating(const ::updater::ComponentUpdate&) override { return tuva::sOk; }
    result_t OnUpdateFinished(bool) override {
        TUVA_TRACE(tracer(), 700) << "Update is finished";
        sinceStart_ = false;
        return RescheduleAutoUpdate();
    }

    result_t OnUpdateStateChanged() override { return RescheduleAutoUpdate(); }
    result_t OnUpdaterScheduleChanged() override { return RescheduleAutoUpdate(); }

    result_t OnBasesTypeChanged(std::uint32_t type, std::uint32_t kind) override {
        if (kind == 3) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "OnBasesTypeChanged: " << type;
        return RescheduleAutoUpdate();
    }

    result_t OnSystemSuspending() override {
        TUVA_TRACE(tracer(), 700) << "Entering power save mode";
        SetPower({.saving = true});
        return tuva::sOk;
    }
    result_t OnSystemWakedUp() override {
        TUVA_TRACE(tracer(), 700) << "Leave power save mode";
        SetPower({.resumeTime = DateTime::Now()});
        return RescheduleAutoUpdate();
    }
    result_t OnSystemShutdown() override { return tuva::sOk; }

private:
    struct Power {
        bool saving = false;
        DateTime resumeTime = DateTime::Invalid();
    };
    struct NextRun {
        DateTime time;
        std::uint64_t startDelay = 0;  // minimum time after the service's start, in ticks
    };

    AutoUpdateSettings Settings() {
        std::scoped_lock lock(generalLock_);
        return settings_;
    }
    Power CurrentPower() {
        std::scoped_lock lock(generalLock_);
        return power_;
    }
    void SetPower(const Power& power) {
        std::scoped_lock lock(generalLock_);
        power_ = power;
    }

    std::uint64_t StartDelay() {
        return tuva::GetEnvironmentValue(context().environment.get(), "UpdaterOsStartDelay",
                                         kDefaultStartDelay) *
               kPerMinute;
    }

    // --- Time of the next run

    void Plan(ost::cTaskSchedule& schedule) {
        const NextRun next = GetNextAutoUpdateTime();
        schedule.type = 4;
        schedule.reserved72 = 0;
        schedule.reserved76 = 1;
        schedule.reserved104 = 2;
        schedule.startDelay = static_cast<std::uint32_t>(next.startDelay / kPerMinute);
        TUVA_TRACE(tracer(), 700) << "Updater OS start delay: " << schedule.startDelay;
        schedule.firstRunTime = ToLocalUnixTime(next.time);
        TUVA_TRACE(tracer(), 700) << "Schedule Updater task start on local time: "
                                  << FormatDateTime(DateTime::FromEpochSeconds(schedule.firstRunTime))
                                  << " m_nFirstRunTime (unix timestamp): " << schedule.firstRunTime;
    }

    NextRun GetNextAutoUpdateTime() {
        const DateTime last = Get<IUpdateState>().GetLastUpdateTime(), now = DateTime::Now();
        const std::uint64_t delay = StartDelay(), startDelay = sinceStart_ ? delay : 0;
        if (!last.IsValid()) {
            TUVA_TRACE(tracer(), 700) << "GetNextAutoUpdateTime: there were no updates";
            return {now, ShouldUpdateReducedBases() ? 0 : startDelay};
        }
        TUVA_TRACE(tracer(), 700) << "GetNextAutoUpdateTime: last update was " << FormatDateTime(last);
        if (last > now) {
            TUVA_TRACE(tracer(), 700) << "GetNextAutoUpdateTime: use current time instead of last update "
                                         "time (lastUpdateTime > currentTime)";
            return {now, startDelay};
        }
        DateTime next(last.ticks() + GetUpdatePeriod());
        if (const DateTime resumed = CurrentPower().resumeTime; resumed <= now)
            next = std::max(next, DateTime(resumed.ticks() + delay));
        TUVA_TRACE(tracer(), 700) << "NextAutoUpdateTime: " << FormatDateTime(next);
        return {next, startDelay};
    }

    std::uint64_t GetUpdatePeriod() {
        const AutoUpdateSettings settings = Settings();
        const bool failed = Get<IUpdateState>().IsLastUpdateFailed();
        auto* const idleState = Find<tuva::IIdleState>();
        const bool idle = idleState && idleState->IsIdle();
        const std::uint64_t period = failed ? settings.failurePeriod * kPerMinute
                                            : settings.successPeriod * kPerMinute / (idle ? 2 : 1);
        TUVA_TRACE(tracer(), 700) << "NextAutoUpdateTime info: last update failed: " << tuva::YesOrNo(failed)
                                  << ", idle: " << tuva::YesOrNo(idle)
                                  << ", success period: " << settings.successPeriod
                                  << " min, failure period: " << settings.failurePeriod
                                  << " min, next update period: " << period / DateTime::kPerSecond << " sec";
        return period;
    }

    bool ShouldUpdateReducedBases() {
        const auto answer = [&](bool should, const char* reason) {
            TUVA_TRACE(tracer(), 700) << "ShouldUpdateReducedBases: " << reason;
            return should;
        };
        if (!handlesReducedBases_) return answer(false, "product ignores reduced bases case");
        StartupType start = StartupType::Unknown;
        Get<IBl>().GetStartKind(start);
        if (start != StartupType::FirstStartAfterInstall) return answer(false, "not firstStartAfterInstall");

        auto* const provider = Find<tuva::IAVBasesInfoProvider2>();
        if (!provider) {
            TUVA_TRACE(tracer(), 500) << "IAVBasesInfoProvider2 not available. Assuming full bases set";
        }
        tuva::BasesInfo bases;
        if (provider && Succeeded(provider->GetBasesInfo(bases)) && bases.set == tuva::BasesSet::Reduced)
            return answer(true, "should update reduced bases");
        return answer(false, "bases are not reduced");
    }

    bool NeedsInternet() {
        tuva::vector_t<ost::UpdateSourceRecord> sources;
        std::ignore = Guarded(
            [&] { sources = OnDemandTaskManager(*context().locator).GetTaskConfig(kUpdaterTask).sources; });
        std::erase_if(sources, [](const ost::UpdateSourceRecord& source) { return !source.inUse; });
        const bool needed = !sources.empty() && std::ranges::all_of(sources, IsOnInternet);
        TUVA_TRACE(tracer(), 700) << "Is need internet " << tuva::TrueOrFalse(needed);
        return needed;
    }

    result_t RescheduleAutoUpdate() {
        if (!started_) return tuva::sOk;
        return Guarded([&] {
            if (Get<IUpdateState>().IsUpdateRunning()) {
                TUVA_TRACE(tracer(), 700) << "Rescheduling was postponed because updater running";
                return;
            }
            TUVA_TRACE(tracer(), 700) << "RescheduleAutoUpdate";
            ost::cTaskSchedule schedule;
            if (const result_t read = ReadUpdaterProfile(*context().locator, schedule); Failed(read)) {
                TUVA_TRACE(tracer(), 300) << "Failed to query updater schedule, err = " << read;
                return;
            }
            if (schedule.mode != ScheduleMode::Automatic) return;
            schedule.flags ^= kTouched;  // the task manager doesn't rearm an unchanged schedule
            const ost::error_t written =
                ost::GetTaskManager(*context().locator)
                    .SetProfileInfo(kUpdaterTask, schedule, nullptr, ost::ITaskManager::kStoreNow);
            if (Failed(written)) {
                TUVA_TRACE(tracer(), 300)
                    << "Failed to set updater schedule, err = " << tuva::Result(Code(written));
            }
        });
    }

    // Locks the product's states until the event is queued, so that the last event is correct.
    void RefreshAutoState() {
        TUVA_TRACE(tracer(), 700) << "Refreshing auto-update state";
        const ProductStateWriterGuard states(Get<IProductStateWriter>());
        ost::cTaskSchedule schedule;
        const bool known = Succeeded(ReadUpdaterProfile(*context().locator, schedule));
        const bool isAuto = known && schedule.mode != ScheduleMode::ByHand;
        if (known) {
            tuva::Check(isAuto ? states->Clear(kUpdateNotAuto)
                               : states->Set(kUpdateNotAuto, IProductStateWriter::kRaise));
        } else {
            TUVA_TRACE(tracer(), 300) << "Can't get profile info for updater task";
        }
        std::ignore = PushSequentialTask("OnUpdateAutoChanged", [this, isAuto] {
            TUVA_TRACE(tracer(), 700) << "Is update auto: " << tuva::YesOrNo(isAuto);
            Subscribers::Fire(&IAutoUpdateEvents::OnUpdateAutoChanged, isAuto);
        });
        autoStateKnown_ = true;
    }

    // Guarded by `generalLock_`:
    AutoUpdateSettings settings_;
    Power power_;

    std::atomic<bool> started_ = false;
    std::atomic<bool> sinceStart_ = true;  // until OnUpdateFinished is received
    std::atomic<bool> autoStateKnown_ = false;
    std::atomic<bool> handlesReducedBases_ = false;
};

}  // namespace

extern const LogicRegistryRecord kAutoUpdate = LogicRegistryRecord::Of<AutoUpdate>();

}  // namespace bl::updater
