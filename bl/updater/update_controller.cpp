// Admits runs of the updater and of the rollback, one kind at a time, provides their settings, and forwards
// the events of the host's updater.
//
// The task manager calls back on the calling thread, which may hold the lock of the product's states.
// Therefore, `generalLock_` is held only to access members.
#include "bl/updater/update_controller.h"

#include <optional>
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_timer.h"
#include "bl/core/persistent_param.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/product_states.h"
#include "bl/updater/hotfix_events.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/updater_events.h"
#include "ostrel/tm_facade.h"
#include "tuva/bool_text.h"
#include "tuva/host/feature_flags.h"
#include "tuva/host/service_settings.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/system.h"
#include "updater_task.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using ost::TaskState;
using ost_tuva::OstrelErrorToTuvaResult;
using tuva::DateTime;
using tuva::result_t;
using tuva::TrueOrFalse;
using Initiator = UpdaterStartInitiator;

constexpr std::uint32_t kSlowRunMs = 2 * 60 * 60 * 1000;
constexpr std::uint32_t kWindows8 = 0x0602;

enum UpdaterTaskKind : std::uint32_t { kOtherTask = 0, kUpdate = 1, kRollback = 2 };

UpdaterTaskKind KindOf(std::string_view name) {
    if (name == kUpdaterTask || name == kUpdaterTaskType) return kUpdate;
    return name == kRollbackTask || name == kRollbackTaskType ? kRollback : kOtherTask;
}
UpdaterTaskKind KindOf(const ost::cProfileBase& task) {
    return KindOf(ost::ToUtf8(task.type));
}

Initiator InitiatorOf(const ost::cTaskStartInfo* start) {
    if (start && start->scheduled) return Initiator::Schedule;
    if (!start || !start->initiator) return Initiator::Unknown;
    constexpr Initiator kByClientType[] = {Initiator::UserInterface, Initiator::Process,
                                           Initiator::TrustedProcess, Initiator::ShellEx};
    if (std::uint64_t type; Succeeded(GetProperty(*start->initiator, ost::PropertyId::ClientType, type)))
        return type < std::size(kByClientType) ? kByClientType[type] : Initiator::Unknown;
    std::uint64_t session;
    const bool inSession = Succeeded(GetProperty(*start->initiator, ost::PropertyId::SessionId, session)) &&
                           session != ~std::uint64_t{0};
    return inSession ? Initiator::UserInterface : Initiator::Unknown;
}

// Returns whether an enabled persistent task has failed, or a non-persistent one since the last successful
// update.
bool HasFailedTask(const ost::cProfileEx& profile, DateTime lastSuccess) {
    const bool counts = profile.persistent
                            ? profile.cfg.enabled != 0
                            : !lastSuccess.IsValid() || lastSuccess.ToEpochSeconds() <= profile.lastRunTime;
    return (profile.state == TaskState::Failed && counts) ||
           std::ranges::any_of(profile.children,
                               [&](const auto& child) { return HasFailedTask(child, lastSuccess); });
}

class UpdateController final
    : public Logic<UpdateController,
                   Requires<IUpdateFilters, IUpdateCategoriesProvider, IProductStateProvider>,
                   Uses<tuva::ITimer, tuva::IHostFeatureFlags, ost::IOnDemandTaskManager>,
                   Serves<IUpdateController, IUpdatePatchesSwitch>,
                   Listens<::updater::IUpdateProcessEvents, ::updater::IUpdateEvents>,
                   CreatedBy<ICustomizeServiceSettingsEvent, IProductStateChangedEvent, IGoingToStopEvent,
                             ISetSettingsEvent, IProductSettingsChangedEvent, ITaskStartingEvent,
                             ITaskStartDecidedEvent, ITaskStateChangedEvent, ICustomizeSettingsEvent>,
                   Fires<IHotfixUpdateStartedEvent, IHotfixUpdateFinishedEvent, IComponentUpdateCheckEvent,
                         IUpdateFinishedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x45276F6E};
    static constexpr char kName[] = "UpdateController";

    explicit UpdateController(Context context) : Logic(std::move(context)) {
        tuva::Check(TraceFailure(tracer(), Subscribe<::updater::IUpdateProcessEvents>(),
                                 "SubscribeTo<updater::IUpdateProcessEventsSubscription>()"));
        tuva::Check(TraceFailure(tracer(), Subscribe<::updater::IUpdateEvents>(),
                                 "SubscribeTo<updater::IUpdateEventsSubscription>()"));
        MarkLongLiving();  // a run may end after the stop has released most logics
    }

    // --- Requests

    result_t StartUpdater(updater_io_mode mode, std::uint32_t delaySeconds, bool fromUi) override {
        TUVA_TRACE(tracer(), 700) << "Start updater with io mode = " << static_cast<std::uint32_t>(mode)
                                  << "; delay(seconds) = " << delaySeconds
                                  << "; from UI = " << TrueOrFalse(fromUi)
                                  << ", isStartedByWembel = " << IsStartedByWembel();
        RequestIoMode(mode);
        return fromUi ? StartForUser(delaySeconds)
                      : RequestState(ost::TaskRequest::StartByProduct, delaySeconds);
    }
    result_t StartUpdater(updater_io_mode mode) override { return StartUpdater(mode, 0xFFFFFFFF, false); }

    result_t StopUpdater() override {
        TUVA_TRACE(tracer(), 700) << "Stop updater task";
        return RequestState(ost::TaskRequest::Stop, 0);
    }

    result_t EnableAp(bool enable) override {
        TUVA_TRACE(tracer(), 700) << "Enable ap: " << enable;
        std::scoped_lock lock(generalLock_);
        updatePatches_ = enable;
        return tuva::sOk;
    }

    // --- Events of the task manager

    result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) override {
        const UpdaterTaskKind kind = KindOf(task);
        if (kind == kOtherTask) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Preprocess start task type: " << +kind;
        const Initiator initiator = InitiatorOf(start);

        std::scoped_lock lock(generalLock_);
        if (run_.kind && run_.kind != kind) {
            TUVA_TRACE(tracer(), 500)
                << "Dont allow start " << +kind << " because competition task " << +*run_.kind << " running";
            return tuva::eNotReady;
        }
        run_.kind = kind;
        run_.initiator = initiator;
        const bool nobodyWaits = initiator == Initiator::Unknown || initiator == Initiator::Schedule;
        if (kind == kUpdate && !run_.ioMode)
            run_.ioMode = nobodyWaits ? updater_io_mode::LowLevel : updater_io_mode::NormalLevel;
        return tuva::sOk;
    }

    result_t OnTaskStartDecided(const ost::cProfileBase& task, const ost::cTaskStartInfo*,
                                result_t decision) override {
        const UpdaterTaskKind kind = KindOf(task);
        if (kind == kOtherTask || Succeeded(decision)) return tuva::sOk;
        std::scoped_lock lock(generalLock_);
        if (run_.kind == kind) run_ = {};
        TUVA_TRACE(tracer(), 700) << "Preprocess start task failed " << decision;
        return tuva::sOk;
    }

    result_t OnCustomizeSettings(std::string_view profile, ost::Serializable& settings, std::int32_t,
                                 ost::CustomizeReason reason, void*) override {
        if (reason != ost::CustomizeReason::Run || KindOf(profile) == kOtherTask) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "CustomizeSettings: " << profile;
        return Guarded([&] {
            if (auto* const task = ost::Cast<ost::UpdaterTaskSettings>(&settings)) {
                Customize(profile, task->settings);
                task->lowIoMode2 =
                    task->settings.useLowIoMode && tuva::system::GetOsVersionCode() < kWindows8;
                SwitchProtocol(task->sources);
                Trace(task->settings);
            } else if (auto* const other = ost::Cast<ost::UpdaterTaskSettings2>(&settings)) {
                Customize(profile, other->settings);
                Trace(other->settings);
            }
        });
    }

    result_t OnTaskStateChanged(const ost::cProfileBase& task) override {
        const UpdaterTaskKind kind = KindOf(task);
        if (kind == kUpdate && task.state == TaskState::Running)
            return Guarded([&] {
                if (UseLowIoMode()) speedUp_.Set(kSlowRunMs);
            });
        if (kind == kOtherTask || !HasFinished(task)) return tuva::sOk;

        // Even if this fails, the other kind of run must be admitted again.
        const result_t result = Guarded([&] { kind == kUpdate ? EndUpdate(task) : EndRollback(task.state); });
        TUVA_TRACE(tracer(), 700) << "Task " << +kind << " finished";
        std::scoped_lock lock(generalLock_);
        run_ = {};
        return result;
    }

    // --- Settings and events of the updater

    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override {
        if (service != u"UpdaterFacadeProxyFactory") return tuva::sOk;
        return Guarded([&] {
            auto& facade = tuva::Cast<tuva::UpdaterFacadeSettings>(settings);
            facade.mode = 7;
            facade.baseFolder = Expand(u"%BaseFolder%");
            facade.dataFolder = Expand(u"%DataFolder%");
            facade.tempFolder = Expand(u"%Temp%");
            facade.downloadFolder = facade.dataFolder;
            tuva::filesystem::PathAppend(facade.downloadFolder, u"Updater\\Temporary Files\\temporaryFolder");
            facade.updateRoot = Expand(u"%UpdateRoot%");
            facade.configFile = Expand(u"%UpdateConfig%");
            if (!IsHostSwitchOn("dovhux.bl.Gost2012BasesSignatureDisabled")) facade.signatureMode = 2;
        });
    }

    result_t OnUpdateStarted() override {
        TUVA_TRACE(tracer(), 700) << "OnUpdateStarted";
        std::scoped_lock lock(generalLock_);
        replaced_.clear();
        return tuva::sOk;
    }

    result_t OnComponentsUpdating(const ::updater::ComponentUpdate& update) override {
        std::unique_lock lock(generalLock_);
        const bool noneBefore = replaced_.empty();
        for (const ::updater::FileRecord& file : update.files)
            if (file.ReplacesBinary()) replaced_.insert(file.componentName);
        const bool first = noneBefore && !replaced_.empty();
        lock.unlock();
        if (first) Fire(&IHotfixUpdateStartedEvent::OnHotfixUpdateStarted);
        return tuva::sOk;
    }

    result_t OnUpdateFinished(bool success) override {
        TUVA_TRACE(tracer(), 700) << "OnUpdateFinished";
        rollbackAllowed_ = success;
        std::unique_lock lock(generalLock_);
        const auto replaced = replaced_;
        lock.unlock();
        if (!replaced.empty())
            Fire(&IHotfixUpdateFinishedEvent::OnHotfixUpdateFinished, tuva::text::Join(replaced, u"."));
        Fire(&IUpdateFinishedEvent::OnUpdateFinished);
        return tuva::sOk;
    }

    result_t ComponentInstalling(std::u16string_view name) override {
        TUVA_TRACE(tracer(), 700) << "ComponentInstalling: component_name = " << name;
        return tuva::sOk;
    }
    result_t ComponentInstalled(std::u16string_view name) override {
        TUVA_TRACE(tracer(), 700) << "ComponentInstalled: component_name = " << name;
        return tuva::sOk;
    }

    result_t CheckingComponentUpdate(const ::updater::ComponentUpdate& update) override {
        const std::u16string_view name = update.componentName;
        TUVA_TRACE(tracer(), 700) << "Checking '" << name << "' component update...";
        result_t result = tuva::eUnexpected;
        if (auto* const checkers = Hub<IComponentUpdateCheckEvent>()) {
            const auto refuses = [](result_t answer) { return Failed(answer); };
            result = checkers->FirstAnswer(refuses, &IComponentUpdateCheckEvent::CheckComponentUpdate, name)
                         .value_or(tuva::sOk);
        }
        TUVA_TRACE(tracer(), 700) << "Checking '" << name << "' component update done, err = 0x"
                                  << tuva::text::ToUpperAscii(
                                         tuva::ToString(Code(result), {.width = 8, .base = 16, .fill = '0'}));
        return OstrelErrorToTuvaResult(ost::error_t{Code(result)});
    }

    // --- Events of the product

    result_t OnProductStateChanged(const ProductStateChange&) override {
        return Guarded([&] {
            if (AreBasesCorrupted()) SetLiteCheck(false);
        });
    }

    result_t OnSetSettings(const ost::Serializable& settings) override {
        TUVA_TRACE(tracer(), 700) << "OnSetSettings";
        if (const auto* const product = ost::Cast<ost::cBLSettingsBase>(&settings))
            selfProtection_ = product->selfProtection != 0;
        return tuva::sOk;
    }

    // Once self-protection was off, others may have changed files, so it counts as off until the product
    // restarts.
    result_t OnProductSettingsChanged(const ost::Serializable& before,
                                      const ost::Serializable& now) override {
        const auto* const old = ost::Cast<ost::cBLSettingsBase>(&before);
        const auto* const current = ost::Cast<ost::cBLSettingsBase>(&now);
        if (!old || !current || !old->selfProtection || current->selfProtection) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Self Protection disabled";
        selfProtection_ = false;
        return tuva::sOk;
    }

    result_t OnGoingToStop() override {
        speedUp_.Close();
        std::ignore = Unsubscribe<::updater::IUpdateEvents>();
        std::ignore = Unsubscribe<::updater::IUpdateProcessEvents>();
        return tuva::sOk;
    }

private:
    // The task that is running or about to start.
    struct Run {
        std::optional<UpdaterTaskKind> kind;
        Initiator initiator = Initiator::Unknown;
        std::optional<updater_io_mode> ioMode;
    };

    Run CurrentRun() {
        std::scoped_lock lock(generalLock_);
        return run_;
    }
    const char* IsStartedByWembel() {
        return TrueOrFalse(CurrentRun().initiator == Initiator::TrustedProcess);
    }
    void RequestIoMode(updater_io_mode mode) {
        std::scoped_lock lock(generalLock_);
        run_.ioMode = mode;
    }

    ost::ITaskManager& TaskManager() { return ost::GetTaskManager(*context().locator); }
    tuva::string16_t Expand(std::u16string_view text) {
        return tuva::GetEnvironmentStringImpl(context().environment.get(), text);
    }
    bool IsHostSwitchOn(std::string_view name) {
        return Get<tuva::IHostFeatureFlags>().IsEnabled(name) == tuva::sOk;
    }
    bool AreBasesCorrupted() {
        bool corrupted = false;
        std::ignore = Get<IProductStateProvider>().IsStateSet(kBasesCorrupted, corrupted);
        return corrupted;
    }

    result_t RequestState(ost::TaskRequest request, std::uint32_t delay) {
        return Guarded([&] {
            return OstrelErrorToTuvaResult(
                TaskManager().SetProfileState(kUpdaterTask, request, nullptr, delay, 0));
        });
    }

    result_t StartForUser(std::uint32_t delay) {
        tuva::InterfacePtr<ost::IOstrelTmShellExFacadeFactory> factory;
        if (const result_t found = tuva::GetInterfaceNoThrow(*context().locator, factory); Failed(found))
            return TraceFailure(
                tracer(), found,
                "tuva::GetInterface(GetServiceLocator(), ostrelTmShellExFacadeFactory.Ref())");
        tuva::InterfacePtr<ost::IOstrelTmFacade> facade;
        if (const result_t made = factory->CreateTmFacade(facade); Failed(made))
            return TraceFailure(tracer(), made,
                                "ostrelTmShellExFacadeFactory->CreateTmFacade(ostrelTmFacade.Ref())");
        return TUVA_TRY(tracer(),
                        facade->SetProfileState(kUpdaterTask, ost::TaskRequest::StartForUser, delay, 0));
    }

    // --- Settings of a run

    void Customize(std::string_view profile, ost::UpdaterSettings& settings) {
        settings.verifyLocalFiles = ShouldVerifyLocalFiles();
        {
            std::scoped_lock lock(generalLock_);
            settings.updatePatches = updatePatches_.value_or(settings.updatePatches);
        }
        settings.updateBases = true;
        const Initiator initiator = CurrentRun().initiator;
        const bool everything = AreBasesCorrupted() || initiator == Initiator::TrustedProcess;
        const categories_suite suite = everything ? categories_suite::All : categories_suite::Used;
        std::ignore =
            TUVA_TRY(tracer(), Get<IUpdateFilters>().GetTaskFilters(suite, initiator, settings.filters));
        settings.mandatoryCategories.clear();
        settings.useLowIoMode = UseLowIoMode();
        settings.liteConsistencyCheck = profile != kUpdaterTask || liteCheck_;
        settings.useHardLinks = false;
    }

    bool UseLowIoMode() {
        const tuva::string16_t fast = Expand(u"%FastUpdate%");
        if (!fast.empty()) return fast == u"0";
        return CurrentRun().ioMode.value_or(updater_io_mode::LowLevel) == updater_io_mode::LowLevel;
    }

    bool ShouldVerifyLocalFiles() {
        ost::cProfileEx product;
        const DateTime last = lastSuccessfulUpdate_, crash = lastCrash_;
        // A future time means that the clock was wrong.
        const DateTime success = last > DateTime::Now() ? DateTime::Invalid() : last;
        const bool crashed = crash.IsValid() && (!success.IsValid() || crash >= success);
        const bool verify = Succeeded(TaskManager().GetProfileInfo(kProductProfile, product)) &&
                            (HasFailedTask(product, success) || crashed || !selfProtection_);
        TUVA_TRACE(tracer(), 700) << "Verify local files - " << TrueOrFalse(verify);
        return verify;
    }

    // The updater verifies the signatures of its downloads, so plain HTTP only reduces privacy.
    void SwitchProtocol(tuva::vector_t<ost::UpdateSourceRecord>& sources) {
        auto from = ost::UpdateProtocol::Plain, to = ost::UpdateProtocol::Secured;
        if (IsHostSwitchOn("dovhux.bl.httpsUpdatesDisabledByVX")) {
            TUVA_TRACE(tracer(), 700) << "Https disabled by VX";
            std::swap(from, to);
        }
        for (ost::UpdateSourceRecord& source : sources) {
            if (source.protocol != from) continue;
            TUVA_TRACE(tracer(), 700) << "SwitchProtocol from: " << static_cast<std::uint32_t>(from)
                                      << ", to: " << static_cast<std::uint32_t>(to);
            source.protocol = to;
        }
    }

    void Trace(const ost::UpdaterSettings& settings) {
        TUVA_TRACE(tracer(), 700) << "Updater settings: "
                                  << "\n\tFilters: " << settings.filters
                                  << "\n\tUse low IO mode: " << settings.useLowIoMode
                                  << "\n\tUse lite consistency check: " << settings.liteConsistencyCheck
                                  << "\n\tUpdate bases: " << settings.updateBases
                                  << "\n\tUpdate patches: " << settings.updatePatches
                                  << "\n\tVerify local files: " << settings.verifyLocalFiles
                                  << "\n\tUse hard links: " << settings.useHardLinks
                                  << "\n\tMandatory categories: "
                                  << tuva::text::Join(settings.mandatoryCategories, u",");
    }

    // The task manager calls OnCustomizeSettings before it passes the settings to the task.
    void SwitchToNormalSpeed() {
        RequestIoMode(updater_io_mode::NormalLevel);
        std::uint32_t taskId = 0;
        tuva::Check(Get<ost::IOnDemandTaskManager>().GetTaskId(kUpdaterTask, taskId));
        tuva::Check(OstrelErrorToTuvaResult(TaskManager().SetTaskInfo(taskId, ost::UpdaterTaskSettings())));
    }

    // --- End of a run

    void EndUpdate(const ost::cProfileBase& task) {
        speedUp_.Cancel();
        if (task.state == TaskState::Completed) {
            SetLastSuccessfulUpdate(DateTime::Now());
            TUVA_TRACE(tracer(), 700) << "Task completed, isStartedByWembel = " << IsStartedByWembel();
        }
        if (!AreBasesCorrupted()) SetLiteCheck(true);
        if (task.state == TaskState::Failed && task.result == Code(::updater::eTlsFailure)) {
            TUVA_TRACE(tracer(), 700) << "Tls error occured, isStartedByWembel = " << IsStartedByWembel();
        }
    }

    void EndRollback(TaskState state) {
        if (state == TaskState::Failed) return;
        if (state == TaskState::Completed) SetLastSuccessfulUpdate(DateTime::Invalid());
        SetLiteCheck(false);
    }

    void SetLastSuccessfulUpdate(DateTime time) {
        lastSuccessfulUpdate_ = time;
        lastSuccessfulUpdateForShell_ = time;
    }

    void SetLiteCheck(bool enabled) {
        TUVA_TRACE(tracer(), 700) << (enabled ? "Enabling" : "Disabling") << " light consistency check";
        liteCheck_ = enabled;
    }

    PersistentParam<bool> rollbackAllowed_{*this, "bRollbackAllowed"};
    PersistentParam<bool> liteCheck_{*this, "updaterLiteConsistencyCheck", true};
    PersistentParam<DateTime> lastSuccessfulUpdate_{*this, "LastSuccessfulUpdate", DateTime::Invalid()};
    // The command line's facade reads this copy, which is stored outside the logic's section.
    PersistentParam<DateTime> lastSuccessfulUpdateForShell_{
        *this, {"", "LastSuccessfulUpdate"}, DateTime::Invalid()};
    const PersistentParam<DateTime> lastCrash_{*this, "LastCrash", DateTime::Invalid()};  // not written here
    std::atomic<bool> selfProtection_ = false;

    // Guarded by `generalLock_`:
    Run run_;
    std::optional<bool> updatePatches_;
    std::set<tuva::string16_t> replaced_;  // hotfixes whose binaries this run has replaced

    LogicTimer speedUp_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { SwitchToNormalSpeed(); }};
};

}  // namespace

extern const LogicRegistryRecord kUpdateController = LogicRegistryRecord::Of<UpdateController>();

}  // namespace bl::updater
