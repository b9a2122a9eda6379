#include "bl/core/reboot_manager.h"

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/questions.h"
#include "bl/system/install_marker.h"
#include "session_marker.h"
#include "tuva/bool_text.h"
#include "tuva/host/restart_control.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/system.h"

namespace bl::system {
namespace {

using namespace product_platform;
using tuva::DateTime;
using tuva::result_t;
using tuva::YesOrNo;

constexpr std::uint32_t ServiceRestartScheduleId = 0x7E2954AD;
constexpr std::uint32_t ServiceRestartNoAskScheduleId = 0x02D454E9;
constexpr std::uint32_t OsRebootScheduleId = 0x67F01BAA;

// Restarts that can't happen when they are due are retried at this interval.
constexpr std::chrono::seconds kRetryPeriod{60};
constexpr std::uint64_t kSuppressedRestartDelay = 60 * DateTime::kPerSecond;

RequestQueueKey QuestionKey() {
    return {u"RebootProductRequestTag", u"RebootProductRequestTag"};
}

// Receives the user's answer to whether the system may be rebooted, even after the logic is destroyed.
class RebootAnswer final : public tuva::Implements<IActionRequestCallback> {
public:
    RebootAnswer(tuva::InterfacePtr<tuva::IServiceLocator> locator, tuva::ITracer* tracer,
                 std::uint32_t value)
        : payload(RebootRequestPayload{.value = value}), locator_(std::move(locator)), tracer_(tracer) {}

    result_t OnRequestCompleted(result_t result, const tuva::any_struct_t&) override {
        if (result == tuva::sOk && tuva::Cast<RebootRequestPayload>(payload).accepted) {
            TUVA_TRACE(tracer_.get(), 700) << "User accepted request to reboot OS";
            tuva::InterfacePtr<tuva::IRestartControl> restartControl;
            if (Succeeded(TUVA_TRY(tracer_.get(), tuva::GetInterfaceNoThrow(*locator_, restartControl))))
                std::ignore = restartControl->RebootOs();
        } else if (result == tuva::sFalse || result == tuva::eOperationCancelled) {
            TUVA_TRACE(tracer_.get(), 700) << "Request to reboot OS has been cancelled";
        }
        return tuva::sOk;
    }

    tuva::any_struct_t payload;

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

class RebootManager final
    : public Logic<RebootManager, Requires<IScheduler, IProductStateWriter, IProductSyncData>,
                   Uses<tuva::IRestartControl>,
                   Serves<IRebootManagerSetup, IRebootManager, IRebootManagerEventsSource, IProductRunInfo>,
                   CreatedBy<IStartupEvent, IScheduledEvent>, Fires<IRebootManagerEvents>> {
public:
    static constexpr tuva::ClassId kClassId = kRebootManagerClass;
    static constexpr char kName[] = "RebootManager";

    // Destroyed among the last, like logics that publish an event source.
    explicit RebootManager(Context context) : Logic(std::move(context)) { MarkLongLiving(); }

    // --- Starts and reboots so far

    void GetStartInfo(bool& startedAfterReboot, StartupType& startupType) override;
    std::uint32_t GetRebootsSinceInstall() override { return rebootsSinceInstall_; }
    void SetRebootsSinceInstall(std::uint32_t count) override { rebootsSinceInstall_ = count; }
    std::uint32_t GetRebootsInUserMode() override { return rebootsInUserMode_; }
    void SetRebootsInUserMode(std::uint32_t count) override { rebootsInUserMode_ = count; }
    std::uint32_t IncrementRebootsInUserMode() override { return Increment(rebootsInUserMode_); }
    void GetFirstStartInUserMode(DateTime& time) override { time = firstStartInUserMode_; }
    void SetFirstStartInUserMode(DateTime time) override { firstStartInUserMode_ = time; }
    void SetRebootMarkName(std::string_view name) override {
        const std::scoped_lock lock(generalLock_);
        rebootMarkName_ = name;
    }

    // --- Requested restarts and reboots

    void SetServiceRestartMode(ServiceRestartMode mode) override { restartMode_ = mode; }
    void SetServiceRestartTime(DateTime time) override { ScheduleRestart(ServiceRestartScheduleId, time); }
    void SetServiceRestartTimeNoAsk(DateTime time) override {
        ScheduleRestart(ServiceRestartNoAskScheduleId, time);
    }
    bool IsServiceRestartScheduled() override {
        return Get<IScheduler>().Exists(ServiceRestartScheduleId) ||
               Get<IScheduler>().Exists(ServiceRestartNoAskScheduleId);
    }
    void SetRebootServiceActivity(RebootServiceActivity activity) override;

    void SetOsRebootTime(DateTime time) override;
    bool IsOsRebootRequested() override { return rebootRequest_.Get().IsValid(); }
    result_t AskUserToRebootOs(tuva::InterfacePtr<IActionRequest>& request, std::uint32_t value) override;

    void PostponeReboot(bool postpone) override;
    void FireRebootManagerEvent(std::uint32_t value) override {
        Fire(&IRebootManagerEvents::OnRebootManagerEvent, value);
    }

    result_t OnStartup(bool firstStartInSession) override;
    result_t OnScheduledEvent(std::uint32_t id) override;

private:
    static std::uint32_t Increment(PersistentParam<std::uint32_t>& counter) {
        const std::scoped_lock lock(counter);
        return counter = counter + 1;
    }

    DateTime GetInstallTime() const;
    void CheckRebootMark(StartupType startupType);

    void ScheduleRestart(std::uint32_t id, DateTime time);
    bool SuppressRestart(std::uint32_t id);
    void RestartService(ServiceRestartMode mode, std::uint32_t id);
    std::optional<bool> AskUserToRestartService();
    void NeedRebootAfterUpdate();

    void AddSchedule(std::uint32_t id, std::string_view name, DateTime time) {
        std::ignore =
            Get<IScheduler>().Add(Schedule(id, name).StartAt(time).RepeatEverySeconds(kRetryPeriod));
    }
    void RemoveSchedule(std::uint32_t id) { std::ignore = Get<IScheduler>().Remove(id); }
    void Raise(std::string_view state) {
        std::ignore =
            ProductStateWriterGuard(Get<IProductStateWriter>())->Set(state, IProductStateWriter::kRaise);
    }

    PersistentParam<DateTime> rebootRequest_{*this, {"", "RebootRequestSchedule"}, DateTime::Invalid()};
    PersistentParam<bool> needReboot_{*this, {"", "NeedReboot"}};  // set by the installer
    PersistentParam<std::uint32_t> rebootsSinceInstall_{*this, {"", "RebootsSinceInstall"}};
    PersistentParam<std::uint32_t> rebootsInUserMode_{*this, {"", "RebootsInUserMode"}};
    PersistentParam<DateTime> firstStartInUserMode_{*this, {"", "FirstStartInUserMode"}, DateTime::Invalid()};
    PersistentParam<DateTime> lastStart_{*this, {"", "LastStart"}, DateTime::Invalid()};

    std::atomic<ServiceRestartMode> restartMode_ = ServiceRestartMode::AskUser;
    std::atomic<std::uint32_t> postponed_ = 0;

    // Guarded by `generalLock_`, which is also held from reading a schedule to changing it.
    tuva::string8_t rebootMarkName_;
    RebootServiceActivity activity_ = RebootServiceActivity::Allow;
    bool restartSuppressed_ = false;
};

// --- Start --------------------------------------------------------------------------------------------

void RebootManager::GetStartInfo(bool& startedAfterReboot, StartupType& startupType) {
    const DateTime now = DateTime::Now();
    DateTime lastStart;
    {
        const std::scoped_lock lock(lastStart_);
        lastStart = lastStart_;
        lastStart_ = now;
    }
    const DateTime osStart(DateTime::Now().ticks() - tuva::GetTickCount64());
    TUVA_TRACE(tracer(), 700) << "Current time is " << now;
    TUVA_TRACE(tracer(), 700) << "Last start time is " << lastStart;
    TUVA_TRACE(tracer(), 700) << "OS start time is " << osStart;

    const ServiceSessionMarker mark = MarkServiceSession();
    TUVA_TRACE(tracer(), 700) << "Service was running in this session: " << YesOrNo(mark.existed)
                              << ", set atom result: " << mark.error;

    // A clock that was set forward looks like a reboot, so the marker must be missing, too. If the clock was
    // ahead at the last start, only the marker counts.
    const bool first = !lastStart.IsValid();
    const bool isEarlier = first ? GetInstallTime() < osStart : lastStart < osStart || lastStart > now;
    startedAfterReboot = isEarlier && !mark.existed;
    if (startedAfterReboot) {
        TUVA_TRACE(tracer(), 700) << (first ? "Start after reboot after install" : "Start after reboot");
        Increment(rebootsSinceInstall_);
    }
    const StartupType later =
        startedAfterReboot ? StartupType::FirstStartAfterReboot : StartupType::NotFirstStartInSession;
    startupType = first ? StartupType::FirstStartAfterInstall : later;
    TUVA_TRACE(tracer(), 700) << "There were " << rebootsSinceInstall_.Get() << " reboots since install";
    CheckRebootMark(startupType);
    // Schedules survive a reboot, but these would request what the reboot has already done. The startup event
    // is too late to remove them, because the scheduler may receive it first.
    if (startupType == StartupType::NotFirstStartInSession) return;
    for (const std::uint32_t id :
         {ServiceRestartScheduleId, ServiceRestartNoAskScheduleId, OsRebootScheduleId})
        RemoveSchedule(id);
}

// Returns Invalid, which is later than any time, if the time is unknown.
DateTime RebootManager::GetInstallTime() const {
    const DateTime time = tuva::GetInstallTime(context().environment.get());
    TUVA_TRACE(tracer(), 700) << "Install time is " << time;
    return time;
}

void RebootManager::CheckRebootMark(StartupType startupType) {
    if (!needReboot_) return;
    if (startupType == StartupType::NotFirstStartInSession ||
        (startupType == StartupType::FirstStartAfterInstall && rebootsSinceInstall_ == 0)) {
        TUVA_TRACE(tracer(), 700) << "Reboot mark is set, product still needs reboot";
        return Raise("UpdateNeedReboot");
    }
    TUVA_TRACE(tracer(), 700) << "Reboot mark is set, resetting reboot mark";
    needReboot_ = false;
    const std::scoped_lock lock(generalLock_);
    DeleteInstallMarker(rebootMarkName_, "");
}

result_t RebootManager::OnStartup(bool firstStartInSession) {
    return Guarded([&] {
        const DateTime requested = rebootRequest_;
        if (!requested.IsValid()) return;
        if (!firstStartInSession) return SetOsRebootTime(requested);
        rebootRequest_ = DateTime::Invalid();
    });
}

// --- Schedules ----------------------------------------------------------------------------------------

void RebootManager::PostponeReboot(bool postpone) {
    if (postpone) {
        ++postponed_;
    } else {
        std::uint32_t count = postponed_;
        while (count != 0 && !postponed_.compare_exchange_weak(count, count - 1)) {
        }
    }
    TUVA_TRACE(tracer(), 700) << "Postpone reboot: " << YesOrNo(postpone) << ", " << postponed_.load();
}

result_t RebootManager::OnScheduledEvent(std::uint32_t id) {
    return Guarded([&] {
        if (postponed_ != 0) return;
        if (id == ServiceRestartNoAskScheduleId) RestartService(ServiceRestartMode::DoNotAsk, id);
        if (id == ServiceRestartScheduleId) RestartService(restartMode_, id);
        if (id == OsRebootScheduleId) NeedRebootAfterUpdate();
    });
}

// --- Restarts of the service --------------------------------------------------------------------------

void RebootManager::ScheduleRestart(std::uint32_t id, DateTime time) {
    TUVA_TRACE(tracer(), 700) << "Set service restart time: " << time << ", " << postponed_.load();
    const std::scoped_lock lock(generalLock_);
    if (!IsServiceRestartScheduled()) AddSchedule(id, "BL service reboot", time);
}

void RebootManager::SetRebootServiceActivity(RebootServiceActivity activity) {
    const bool allow = activity == RebootServiceActivity::Allow;
    TUVA_TRACE(tracer(), 700) << "Set reboot service activity to " << (allow ? "Allow" : "None");
    const std::scoped_lock lock(generalLock_);
    activity_ = activity;
    if (allow && std::exchange(restartSuppressed_, false))
        SetServiceRestartTime(DateTime(DateTime::Now().ticks() + kSuppressedRestartDelay));
}

bool RebootManager::SuppressRestart(std::uint32_t id) {
    const std::scoped_lock lock(generalLock_);
    if (activity_ != RebootServiceActivity::None) return false;
    TUVA_TRACE(tracer(), 700) << "Suppress restart the service";
    RemoveSchedule(id);
    restartSuppressed_ = true;
    return true;
}

// Runs again later unless the schedule is removed.
void RebootManager::RestartService(ServiceRestartMode mode, std::uint32_t id) {
    if (SuppressRestart(id)) return;
    TUVA_TRACE(tracer(), 700) << "Trying to reboot service...";
    if (ProductStateLock(Get<IProductSyncData>())->updaterRunning) {
        TUVA_TRACE(tracer(), 700) << "Wait until update in progress";
        return;
    }
    Raise("ProductNeedRestart");
    const std::optional<bool> agreed = mode == ServiceRestartMode::AskUser
                                           ? AskUserToRestartService()
                                           : mode == ServiceRestartMode::DoNotAsk;
    if (!agreed) return;
    RemoveSchedule(id);
    if (!*agreed) return;
    if (auto* const control = Find<tuva::IRestartControl>()) std::ignore = control->RestartService();
}

// Returns `std::nullopt` if there was no answer, so that the user is asked again.
std::optional<bool> RebootManager::AskUserToRestartService() {
    tuva::InterfacePtr<IModernAlertsSink> requestResolver;
    if (Failed(TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*context().locator, requestResolver)))) return {};
    tuva::any_struct_t payload{RebootRequestPayload()};
    if (Failed(requestResolver->Resolve(QuestionKey(), payload)) ||
        tuva::Cast<RebootRequestPayload>(payload).skipped) {
        TUVA_TRACE(tracer(), 700) << "Skip user notification";
        return {};
    }
    return tuva::Cast<RebootRequestPayload>(payload).accepted;
}

// --- Reboots of the system ----------------------------------------------------------------------------

void RebootManager::SetOsRebootTime(DateTime time) {
    TUVA_TRACE(tracer(), 700) << "Set OS reboot time: " << time << ", " << postponed_.load();
    if (postponed_ == 0 && DateTime::Now() >= time) {
        rebootRequest_ = time;
        return NeedRebootAfterUpdate();
    }
    const std::scoped_lock lock(generalLock_);
    ost::ScheduleSettings earlier;
    if (Succeeded(Get<IScheduler>().Get(OsRebootScheduleId, &earlier)) &&
        ost::ToSchedulerTime(time) >= earlier.firstRunTime)
        return;
    AddSchedule(OsRebootScheduleId, "OS Reboot", time);
    rebootRequest_ = time;
    TUVA_TRACE(tracer(), 700) << "Reboot request is scheduled";
}

void RebootManager::NeedRebootAfterUpdate() {
    TUVA_TRACE(tracer(), 700) << "Need reboot after update";
    RemoveSchedule(OsRebootScheduleId);
    Raise("UpdateNeedReboot");
}

result_t RebootManager::AskUserToRebootOs(tuva::InterfacePtr<IActionRequest>& request, std::uint32_t value) {
    return Guarded([&] {
        const auto answer = tuva::Make<RebootAnswer>(context().locator, tracer(), value);
        return tuva::Get<IModernAlertsSink>(*context().locator)
            ->ResolveAsync(QuestionKey(), answer->payload, answer.get(), request);
    });
}

}  // namespace

extern const LogicRegistryRecord kRebootManager = LogicRegistryRecord::Of<RebootManager>();

}  // namespace bl::system
