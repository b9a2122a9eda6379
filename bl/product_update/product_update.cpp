// Follows a new version of the product from its announcement on.
//
// Two machines do so. The first one waits until the product has started and a user interface is there, on the
// threads that tell it; then it builds the second one, which goes on where the last run ended, on the logic's
// pipeline. All that happens outside becomes an event of theirs.
#include "bl/product_update/product_update.h"

#include "after_upgrade.h"
#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_info.h"
#include "bl/core/state_machine.h"
#include "bl/features/feature_flags.h"
#include "bl/ipm/ipm_service.h"
#include "bl/migration/init_mode.h"
#include "bl/network/cost_aware_events.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/task_saving.h"
#include "bl/product/tm_events.h"
#include "bl/product/ui_load_control.h"
#include "bl/product_update/error_report.h"
#include "bl/product_update/startup_resources.h"
#include "bl/product_update/task.h"
#include "bl/product_update/version_update_switch.h"
#include "bl/updater/custom_build_info.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_controller.h"
#include "bl/vpn/connection_actions.h"
#include "campaigns.h"
#include "co_install.h"
#include "event_wait.h"
#include "install_logs.h"
#include "oem_check.h"
#include "ostrel/records/config.h"
#include "ostrel/services.h"
#include "preconditions.h"
#include "sbs_switch.h"
#include "setup_result.h"
#include "switches.h"
#include "tuva/host/driver_installer.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/windows_error.h"
#include "update_schedules.h"
#include "update_statistics.h"
#include "win32_specific.h"
#include "winapi/processes.h"

namespace bl::product_update {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IProductUpdateEvents>>;

constexpr char16_t kSwitch[] = u"IsVersionUpdateEnabled";  // in the product's environment
constexpr char kNewVersionAvailable[] = "NewVersionAvailable";

enum class InitState : std::uint32_t { NotInitialized, Initializing, Initialized };

std::string_view GetName(InitState state) {
    constexpr std::string_view kNames[] = {"NotInitialized", "Initializing", "Initialized"};
    return kNames[static_cast<std::uint32_t>(state)];
}

using enum ProductUpdateState;

using States = StateSet<ProductUpdateState>;

constexpr States kIdle = {WaitForNewVersion, Disabled};
constexpr States kOnTheWay = {WaitFirstNtfSchedule,    WaitRemindLaterSchedule, DownloadDistrSilent,
                              WaitReloadDistrSchedule, WaitConflictTasks,       WaitStartInstall,
                              WaitStartDownload,       WaitSbsEnabled};
constexpr States kInstalling = {WaitSilentInstRes, WaitInteractInstRes, Stage1Finished, Stage1Failed,
                                Stage1FailedWaitSbs};

// These lead nowhere without an announcement.
constexpr States kWaiting =
    kOnTheWay | ShowNewVersion | WaitShowNewVersion | CheckNeedStartDownloadImmediately;
// These end when a better one comes, or one that can't be used.
constexpr States kReplaceable = kOnTheWay | Stage1Failed | Stage1FailedWaitSbs;
// And these when the user switches updates off.
constexpr States kSwitchable = {WaitForNewVersion,   WaitFirstNtfSchedule,    WaitRemindLaterSchedule,
                                DownloadDistrSilent, WaitReloadDistrSchedule, Stage1Failed,
                                WaitStartDownload};

constexpr States kRunning = kIdle | kWaiting | kInstalling;

// --- Events

struct GuiReady {};
struct OnStartup {
    bool startupFlag;  // the first start in this run of the system
};
struct SettingsChanged {};
struct InstallAllowed {
    bool allowed;
};
struct TracesEnabled {};
struct NtfSchedule {
    std::uint32_t id;
};
struct SilentBalloonMode {
    bool silent;
};
struct PaidNetwork {
    bool paid;
};
struct GoingToStop {};
struct DownloadFinished {
    std::uint32_t result;  // a DownloadStatus, or what the check of the setup says
    std::uint32_t detail;
};
struct SetupDownloaded {};
struct InstallationLogs {
    tuva::vector_t<string16_t> paths;
};
struct InstStartSucceeded {
    std::uint32_t processId;
};
struct InstStartFailed {
    result_t result;
};
struct InstallFinished {
    bool wasSilent = false;  // it was this logic's own
    std::uint32_t errorCategory = SetupResult::kUnknown;
    bool retryNotCounted = false;
    bool retryBySchedule = false;
};
struct SbsEnableFinished {
    result_t result;
};
struct SbsDisableFinished {
    InstallFinished installation;
};
// What takes its turn between the others.
struct Work {
    std::function<void()> run;
};
struct VerCheckEvent {
    VersionContent content;
};
struct ProblemListUpdBtn {
    EventWait::Pass waiting;
};
struct NewVerScreenUpdBtn {};
struct RemindMeLater {};
struct MigrationTryStart {
    std::shared_ptr<std::atomic<result_t>> answer;
    EventWait::Pass waiting;
};

// What the check of a setup says that was fetched.
enum SetupCheck : std::uint32_t { kFits = 0, kOtherVersion = 4, kOtherProduct = 5, kUnreadable = 6 };

// Who started a setup. That decides where its result is, and what it means.
enum class SetupKind {
    Silent,        // this logic, to install the new version
    ByUser,        // the user interface
    Presentation,  // this logic, to show the new version
};

// A machine that is built later. Nobody finds it before its table is complete.
template <class State>
class LateMachine {
public:
    template <class... Arguments>
    StateMachine<State>& Build(Arguments&&... arguments) {
        return machine_.emplace(std::forward<Arguments>(arguments)...);
    }
    void Publish() { published_ = &*machine_; }
    StateMachine<State>* Find() const { return published_; }

private:
    std::optional<StateMachine<State>> machine_;
    std::atomic<StateMachine<State>*> published_ = nullptr;
};

class ProductUpdate final
    : public Logic<
          ProductUpdate, WithPipeline,
          Requires<IBl, IScheduler, ::ipm::IIpmService, IBalloonQueue, IBalloonSilentMode,
                   IProductStateWriter, IUpdatePatchesSwitch, IUpdateController, IRebootManager,
                   IShutdownBlocker, IErrorReportStarter, statistics::IErrorInfoStatisticsSender>,
          MayUse<IFeatureFlags, ICostAwareNetworking, IUpdatableSettingsFilter>,
          Uses<tuva::ISystemInfoProvider, tuva::IDriverInstaller, installer::IInstallerAvailability,
               tuva::ISideBySideProtectionSwitch, tuva::IInstallStartNotification, tuva::IUpgradeNotification,
               tuva::ITarqPromoTrigger, IUiStatisticsSender>,
          Publishes<IVersionUpdateSwitch, IProductUpdate, Subscribers>,
          CreatedBy<IProductReadyEvent, IShouldShowNotificationsEvent, IGuiReadyEvent, IStartupDelayedEvent,
                    ITaskStartingEvent, ITaskStartDecidedEvent, ITaskFinishedOrBasesUpdatedEvent,
                    ITracesEnabledEvent, IComponentFilterEvent, IPostInstallEvent, ICustomizeSettingsEvent>,
          Listens<::ipm::IContentUpdatesEvents, vesp::IActionDecidersOnVpnConnectionEvents, IGoingToStopEvent,
                  IProductSettingsChangedEvent, IScheduledEvent, ::updater::IUpdateProcessEvents,
                  licensing::agreements::IAcceptanceFactChangedEvent, ICostAwareNetworkingEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xD5976219};
    static constexpr char kName[] = "ProductUpdate";

    explicit ProductUpdate(Context context) : Logic(std::move(context)) { tuva::Check(stop_.Create(false)); }

    void Shutdown() override {
        std::ignore = stop_.Set();
        oemCheck_.Stop();
        Logic::Shutdown();
        // Now nobody else uses these.
        sbsSwitch_.Cancel();
        ReleaseSetupTask();
        shutdownBlock_.reset();
    }

    // --- The user interface

    result_t OnUiButton(UiButton button) override {
        return Guarded([&] {
            switch (button) {
                case UiButton::ProblemListUpdate: {
                    const EventWait wait;
                    std::ignore = Post(ProblemListUpdBtn{wait.Ticket()});
                    TUVA_TRACE(tracer(), 700) << "Wait for ProblemListUpdBtn event processing";
                    wait.Wait(stop_.get());
                    return tuva::sOk;
                }
                case UiButton::NewVersionScreenUpdate:
                    return Post(NewVerScreenUpdBtn());
                case UiButton::RemindMeLater:
                    return Post(RemindMeLater());
            }
            return tuva::eInvalidArgument;
        });
    }

    result_t GetSetupCommandLine(SetupStart start, string16_t& path, string16_t& arguments) override {
        return Guarded([&] {
            tuva::IServiceLocator& locator = *context().locator;
            const string16_t extra = values_.distributiveExecutionArguments;
            path = values_.setupPath;
            if (start == SetupStart::WithProgress) {
                arguments = u" -showUpdateProgress";
            } else {
                arguments = u" /u";
                if (start == SetupStart::OemScenario) arguments += u" -tfu_oem_update_scenario";
                arguments += BuildCampaignArguments(locator, values_.useSettingsFromInstalledVersion,
                                                    values_.contentId.Get(), extra);
                arguments += MakeSetupResultLocation(locator).RegistryKeyArgument();
                std::ignore = PrepareUpdateStorageKey(locator);
            }
            if (!extra.empty()) arguments.append(u" ").append(extra);
            TUVA_TRACE(tracer(), 700) << "path: " << path << ", params: " << arguments;
        });
    }
    result_t OnSetupStarted(std::uint32_t processId) override {
        return Guarded([&] { WatchSetupProcess(processId, SetupKind::ByUser); });
    }
    result_t Reserved() override { return tuva::eNotImplemented; }

    result_t IsNewVersionAvailable(bool& available) override {
        return Guarded([&] { available = values_.isNewVersionAvailable; });
    }
    result_t ClearGuiFlag() override { return newVersionScreenEnabled_ = false, tuva::sOk; }

    result_t GetLastUpdateResult(std::uint32_t& errorCategory, tuva::DateTime& time) override {
        return Guarded([&] {
            errorCategory = values_.lastUpdateErrorCat;
            const tuva::DateTime last = values_.lastErrorTimeUtc;
            if (!last.IsValid()) return tuva::sFalse;
            time = last;
            TUVA_TRACE(tracer(), 700)
                << "GetLastUpdateResult, err cat: " << errorCategory << ", time: " << time;
            return tuva::sOk;
        });
    }
    result_t ShouldNotifyPrevVersionUninstallFailed() override {
        return Guarded([&] {
            const std::scoped_lock once(values_.isNotifiedAlready);
            if (values_.isNotifiedAlready) return tuva::sFalse;
            values_.isNotifiedAlready = true;
            return values_.isPrevVerUninstFailed ? tuva::sOk : tuva::sFalse;
        });
    }

    // --- The user interface after an upgrade

    result_t ShouldShowUpgradeSuccess(bool& show) override {
        return Guarded([&] { show = afterUpgrade_.ShouldShow(); });
    }
    result_t GetUpgradeSuccessKind(std::uint32_t& kind) override {
        return Guarded([&] { kind = afterUpgrade_.GetKind(); });
    }
    result_t ResetUpgradeSuccess() override {
        return Guarded([&] { afterUpgrade_.SetShown(); });
    }
    result_t GetAgreementIdsToShow(Texts& ids) override {
        return Guarded([&] {
            const auto found = afterUpgrade_.GetAgreements().toShow;
            ids.assign(found.begin(), found.end());
        });
    }
    result_t GetAgreementIdsToRead(Texts& ids) override {
        return Guarded([&] {
            const auto found = afterUpgrade_.GetAgreements().toRead;
            ids.assign(found.begin(), found.end());
        });
    }
    result_t AreAgreementsChanged(bool& changed) override {
        return Guarded([&] { changed = values_.tfuAgreementsWereChanged != 0; });
    }
    result_t GetWhatsNewPages(tuva::vector_t<std::uint32_t>& pages) override {
        return Guarded([&] { pages = afterUpgrade_.GetWhatsNewPages(); });
    }
    result_t ShouldShowWhatsNew(bool& show) override {
        return Guarded([&] { show = afterUpgrade_.ShouldShowWhatsNew(); });
    }
    result_t GetProductType(string16_t& type) override {
        return Guarded([&] { type = afterUpgrade_.GetProductType(); });
    }
    result_t GetUpgradedFromVersionText(string16_t& version) override {
        return Guarded([&] {
            version = afterUpgrade_.GetPreviousVersion();
            return version.empty() ? tuva::sFalse : tuva::sOk;
        });
    }
    result_t GetPromoFlags(std::uint32_t& flags) override {
        return Guarded([&] {
            flags = IsFeatureFlagEnabled(Find<IFeatureFlags>(), "dovhux.bl.TarqCoinstall", tracer()) &&
                    coInstall_.IsOffered(Find<tuva::ITarqPromoTrigger>());
        });
    }
    result_t SetTarqCoInstall(std::uint32_t flags) override {
        return Guarded([&] {
            const bool install = flags & 1;
            coInstall_.Choose(install, Find<tuva::ITarqPromoTrigger>());
            if (IsOemScenario()) return;
            if (Find<IUiStatisticsSender>()) coInstall_.Report(install);
            schedules_.CreateUiStatistics();
        });
    }

    result_t CanStartMigration() override {
        return Guarded([&] {
            const auto answer = std::make_shared<std::atomic<result_t>>(tuva::sOk);
            const EventWait wait;
            std::ignore = PostInit(MigrationTryStart{answer, wait.Ticket()});
            TUVA_TRACE(tracer(), 700) << "Wait for MigrationTryStart event processing";
            wait.Wait(stop_.get());
            const result_t result = *answer;
            TUVA_TRACE(tracer(), 700) << "Can start migration: " << result;
            return result;
        });
    }

    result_t Subscribe(IProductUpdateEvents* sink) override {
        TUVA_TRACE(tracer(), 700) << "On new subscriber";
        const result_t result = Subscribers::Subscribe(sink);
        std::ignore = PostInit(GuiReady());
        return result;
    }

    // --- The switch

    result_t SetVersionUpdateEnabled(bool enabled) override {
        const result_t result = TUVA_TRY(tracer(), SetEnvironmentString(kSwitch, enabled ? u"1" : u"0"));
        return Failed(result) ? result : Post(SettingsChanged());
    }
    bool GetVersionUpdateEnabled() override {
        return product_info::GetProductInfo().GetUInt32(kSwitch, 1) != 0;
    }

    // --- The product's life

    result_t OnProductReady() override {
        return Guarded([&] {
            conditions_.silentBalloonMode.Set(Get<IBalloonSilentMode>().IsSilent());
            const ProductUpdateState state = values_.state;
            if (state == WaitSilentInstRes || state == Stage1Finished) {
                EnableAp(false);
            }
            ReportFailedUninstallation();
            BuildInitMachine();
            if (Failed(Logic::Subscribe<vesp::IActionDecidersOnVpnConnectionEvents>()))
                TUVA_TRACE(tracer(), 700) << "Conditions extension not found";
        });
    }
    result_t OnStartupDelayed() override {
        return Guarded([&] {
            StartupType type{};
            Get<IBl>().GetStartKind(type);
            TUVA_TRACE(tracer(), 700)
                << "OnStartupDelayed, startupType: " << static_cast<std::uint32_t>(type);
            return PostInit(OnStartup{type != StartupType::NotFirstStartInSession});
        });
    }
    result_t OnGuiReady(std::uint32_t) override { return PostInit(GuiReady()); }
    result_t OnTracesEnabled() override {
        TUVA_TRACE(tracer(), 700) << "Traces enabled";
        return PostInit(TracesEnabled());
    }
    result_t OnGoingToStop() override {
        std::ignore = stop_.Set();
        // At once: the pipeline may be busy.
        return Guarded([&] {
            if (auto* const main = main_.Find()) main->Post(GoingToStop());
        });
    }

    // --- What an update depends on

    result_t OnShouldShowNotifications(bool) override { return PostInit(SilentBalloonMode{false}); }
    result_t OnVpnDisconnectedChanged(bool disconnected) override {
        TUVA_TRACE(tracer(), 700) << "Start install allowed: " << disconnected;
        return PostInit(InstallAllowed{disconnected});
    }
    result_t OnPaidStatusChanged(PaidStatus status) override {
        return status == PaidStatus::Unknown ? tuva::sOk : Post(PaidNetwork{status == PaidStatus::Paid});
    }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable&) override {
        return Post(SettingsChanged());
    }
    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override {
        return fact.agreementId == agreements::kEula && fact.accepted ? Post(SettingsChanged()) : tuva::sOk;
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        switch (id) {
            case kFirstNotification:
            case kRemindMeLater:
            case kReloadDistributive:
            case kStartInstall:
                schedules_.Remove(ScheduleId{id});
                [[fallthrough]];
            case kSystemState:
                return Post(NtfSchedule{id});
            case kHangDetection:
                return Guarded([&] { statistics_.SendCurrentState(); });
            case kDeferredStatistics:
                return Guarded([&] { statistics_.SendDeferred(true); });
            case kUiStatistics:
                return Guarded([&] {
                    if (!IsOemScenario()) coInstall_.Send(Find<IUiStatisticsSender>());
                });
            case kOemCheck:
                // The server may take its time.
                return Guarded([&] {
                    PushTask([this] {
                        if (const auto answer = oemCheck_.Ask()) std::ignore = Post(*answer);
                    });
                });
            default:
                return tuva::sOk;
        }
    }

    // --- Tasks that must not run during an installation

    result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo*) override {
        ConflictTaskLock* const lock = conditions_.FindLock(ost::ToUtf8(task.name));
        return !lock || lock->TryStart() ? tuva::sOk : tuva::eOperationCancelled;
    }
    // Somebody else may have refused the start. A task that runs already isn't asked about.
    result_t OnTaskStartDecided(const ost::cProfileBase& task, const ost::cTaskStartInfo*,
                                result_t decision) override {
        return Failed(decision) ? OnTaskFinishedOrBasesUpdated(task) : tuva::sOk;
    }
    result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) override {
        ConflictTaskLock* const lock = conditions_.FindLock(ost::ToUtf8(task.name));
        if (!lock) return tuva::sOk;
        lock->Stop();
        conditions_.blocking.Report(lock->condition, false);
        return PostInit(NtfSchedule{kSystemState});
    }

    bool IsComponentAllowed(std::u16string_view name) override {
        if (name != u"SIDRV" || apEnabled_) return true;
        TUVA_TRACE(tracer(), 700) << "SIDRV update is blocked by TFU";
        return false;
    }

    // --- After an installation

    result_t OnPostInstall(InstallReason reason) override {
        return Guarded([&] {
            afterUpgrade_.Decide();
            if (!afterUpgrade_.ShouldShow()) return;
            if (auto* const host = Find<tuva::IUpgradeNotification>()) std::ignore = host->OnUpgraded();
            if (reason == InstallReason::SilentUpdate) StartUpdater();
            afterUpgrade_.KeepAnswersOfOldVersions();
        });
    }
    // Until the reboot.
    result_t OnCustomizeSettings(std::string_view, ost::Serializable& settings, std::int32_t,
                                 ost::CustomizeReason, void*) override {
        return Guarded([&] {
            auto* const ids = ost::Cast<ost::IdsSettings>(&settings);
            if (ids && values_.state == Stage1Finished) ids->enabled = 0;
        });
    }

    // --- Announcements

    result_t OnContentUpdated(tuva::SerId, ::ipm::IContentArray* contents) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "OnContentUpdated";
            if (HasTestXmlPath(*context().locator)) return tuva::sOk;
            return Post(VerCheckEvent{FromMessages(contents)});
        });
    }

    result_t OnUpdateStarted() override { return tuva::sOk; }
    result_t OnComponentsUpdating(const ::updater::ComponentUpdate& update) override {
        return Guarded([&] { campaigns_.OnComponentsUpdating(update); });
    }
    result_t OnUpdateFinished(bool) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "OnUpdateFinished";
            campaigns_.OnUpdateFinished();
            SearchCampaigns();
        });
    }

private:
    class SetupEvents;

    // --- Events for the machines. Before a machine is there, they are dropped.

    template <class Event>
    result_t PostInit(Event event) {
        return Guarded([&] {
            if (auto* const init = init_.Find()) init->Post(std::move(event));
        });
    }

    template <class Event>
    result_t Post(Event event) {
        TUVA_TRACE(tracer(), 700) << "Enqueue event: " << TypeName<Event>();
        auto* const main = main_.Find();
        if (!main) return tuva::sOk;
        return Guarded([&] {
            const result_t queued =
                PushSequentialTask([main, event]() mutable { main->Post(std::move(event)); });
            if (Failed(queued)) main->Post(std::move(event));
        });
    }

    template <class Member>
    auto Call(Member member) {
        return std::bind_front(member, this);
    }

    // --- The first machine

    void BuildInitMachine() {
        using enum InitState;
        using Self = ProductUpdate;
        const auto forward = [this](const auto& event) { std::ignore = Post(event); };
        auto& m = init_.Build(NotInitialized, StateSet<InitState>{NotInitialized, Initializing, Initialized},
                              tuva::InterfacePtr(tracer()));

        m.On<OnStartup>(NotInitialized, kSameState, kAlways,
                        [this](const OnStartup& event) { startup_ = event; });
        m.On<GuiReady>(NotInitialized, kSameState, kAlways, [this] { guiReadySeen_ = true; });
        m.Then(
            NotInitialized, Initializing, [this] { return startup_ && guiReadySeen_; },
            Call(&Self::NoteFirstStart));
        m.Then(Initializing, Initialized, kAlways, Call(&Self::Initialize));
        m.On<SilentBalloonMode>(Initialized, kSameState, kAlways, forward);
        m.On<MigrationTryStart>(Initialized, kSameState, kAlways, forward);
        m.On<InstallAllowed>(Initialized, kSameState, kAlways, forward);
        m.On<TracesEnabled>(Initialized, kSameState, kAlways, forward);
        m.On<GuiReady>(Initialized, kSameState, kAlways, forward);
        m.On<NtfSchedule>(Initialized, kSameState, kAlways, forward);
        m.On<SilentBalloonMode>(kAnyState, kSameState, kAlways, Call(&Self::SetSilent));
        m.On<MigrationTryStart>(kAnyState, kSameState, kAlways, Call(&Self::AllowMigration));
        m.On<InstallAllowed>(kAnyState, kSameState, kAlways, Call(&Self::SetInstallAllowed));
        m.On<TracesEnabled>(kAnyState, kSameState, kAlways, Call(&Self::TraceState));

        m.beforeTransition = [this](InitState from, InitState to) {
            TUVA_TRACE(tracer(), 700)
                << "Init state machine transition " << GetName(from) << " -> " << GetName(to);
        };
        init_.Publish();
    }

    void NoteFirstStart() {
        if (values_.firstStartupTime == 0) values_.firstStartupTime = tuva::DateTime::Now().ToEpochSeconds();
    }

    void Initialize() {
        if (!schedules_.Exists(kHangDetection)) ReportStandstill();
        const ProductUpdateState state = FindState();
        RemoveStraySchedules(state);
        SetNewVersionAvailable(values_.isNewVersionAvailable);

        BuildMainMachine(state);
        main_.Find()->ProcessQueue();
        // From here on a failure must not lead back to this function: the machine is in use.
        std::ignore = Guarded([this] { FollowEvents(); });
    }

    void FollowEvents() {
        std::ignore = Logic::Subscribe<IGoingToStopEvent>();
        std::ignore = Logic::Subscribe<IProductSettingsChangedEvent>();
        std::ignore = Logic::Subscribe<IScheduledEvent>();
        std::ignore = Logic::Subscribe<::updater::IUpdateProcessEvents>();
        std::ignore = Logic::Subscribe<licensing::agreements::IAcceptanceFactChangedEvent>();
        std::ignore = Logic::Subscribe<ICostAwareNetworkingEvent>();
        if (auto* const network = Find<ICostAwareNetworking>())
            std::ignore = OnPaidStatusChanged(network->GetPaidStatus());
        SubscribeToMessages();
        LoadVersionContent();
        oemCheck_.Schedule();
        std::ignore = PushSequentialTask([this] { CompleteStartup(); });
    }

    void CompleteStartup() {
        if (afterUpgrade_.ShouldShow()) std::ignore = Guarded([this] { afterUpgrade_.KeepPortalAnswers(); });
        statistics_.CompleteStartup();
        if (!IsOemScenario()) schedules_.CreateUiStatistics();
    }

    // The service may have been killed while it took an announcement, or dropped one. Then it forgets that
    // one, and hears of it anew.
    ProductUpdateState FindState() {
        const ProductUpdateState state = values_.state;
        const bool follows = (kWaiting | kInstalling).Contains(state);
        if (content_.IsPartial() || (content_.Exists() && !follows)) content_.Reset();
        return kWaiting.Contains(state) && !content_.Exists() ? WaitForNewVersion : state;
    }

    void RemoveStraySchedules(ProductUpdateState state) {
        const auto keep = [&](ScheduleId id, States states) {
            if (!states.Contains(state)) schedules_.Remove(id);
        };
        keep(kFirstNotification, {WaitFirstNtfSchedule, CheckNeedStartDownloadImmediately});
        keep(kReloadDistributive, WaitReloadDistrSchedule);
        keep(kRemindMeLater, WaitRemindLaterSchedule);
        keep(kStartInstall, WaitStartInstall);
    }

    // --- The second machine

    void BuildMainMachine(ProductUpdateState state) {
        using Self = ProductUpdate;
        const auto fired = [](ScheduleId id) {
            return [id](const NtfSchedule& event) { return event.id == id; };
        };
        const auto missing = [this](ScheduleId id) { return [this, id] { return !schedules_.Exists(id); }; };
        auto& m = main_.Build(state, kRunning, tuva::InterfacePtr(tracer()));

        // The first that fits is taken, so their order counts.
        m.On<VerCheckEvent>(kAnyState, kSameState, Call(&Self::IsDifferent), Call(&Self::KeepPending));
        m.Then(kReplaceable | WaitForNewVersion, CheckNeedStartDownloadImmediately, Call(&Self::IsUsable),
               Call(&Self::ApplyPending));
        m.Then(CheckNeedStartDownloadImmediately, WaitStartDownload, Call(&Self::IsOemScenario));
        m.Then(CheckNeedStartDownloadImmediately, WaitFirstNtfSchedule, kAlways);
        m.Then(kReplaceable, WaitForNewVersion, Call(&Self::HasPending), Call(&Self::RejectPending));

        m.On<NtfSchedule>(WaitFirstNtfSchedule, WaitStartDownload, fired(kFirstNotification));
        m.On<NtfSchedule>(WaitReloadDistrSchedule, WaitStartDownload, fired(kReloadDistributive));
        m.On<NtfSchedule>(WaitRemindLaterSchedule, kSameState, fired(kRemindMeLater),
                          [this] { remindLaterElapsed_ = true; });
        m.On<NtfSchedule>(WaitStartInstall, WaitConflictTasks, fired(kStartInstall));
        m.On<NtfSchedule>(WaitConflictTasks, kSameState, fired(kSystemState), Call(&Self::CheckMachine));
        m.On<NtfSchedule>(WaitStartDownload, kSameState, fired(kSystemState), Call(&Self::CheckFreeSpace));
        m.On<PaidNetwork>(
            DownloadDistrSilent, WaitStartDownload, [](const PaidNetwork& event) { return event.paid; },
            Call(&Self::GiveUpDownload));
        m.On<PaidNetwork>(kAnyState, kSameState, kAlways, Call(&Self::SetPaid));
        m.On<SilentBalloonMode>(kAnyState, kSameState, kAlways, Call(&Self::SetSilent));
        m.Then(WaitRemindLaterSchedule, WaitShowNewVersion,
               [this] { return remindLaterElapsed_ && !conditions_.silentBalloonMode.IsBlocking(); });
        m.Then(WaitShowNewVersion, ShowNewVersion,
               [this] { return conditions_.HasActiveUserSessions(Find<tuva::ISystemInfoProvider>()); });
        m.Then(WaitStartDownload, DownloadDistrSilent, Call(&Self::MayDownload), Call(&Self::StartDownload));

        m.On<DownloadFinished>(
            DownloadDistrSilent, Stage1Failed,
            [this](const DownloadFinished& event) {
                return event.result == kFits && (!newVersionScreenEnabled_ || IsOemScenario());
            },
            [this] {
                SetNewVersionAvailable(true);
                logs_.Delete();
            });
        m.On<DownloadFinished>(
            DownloadDistrSilent, WaitShowNewVersion,
            [](const DownloadFinished& event) { return event.result == kFits; }, [this] { logs_.Delete(); });
        m.On<DownloadFinished>(DownloadDistrSilent, WaitForNewVersion, Call(&Self::IsOemScenario), [this] {
            RemoveContent("Drop OEM content on failed download");
            logs_.Delete();
        });
        m.On<DownloadFinished>(
            DownloadDistrSilent, WaitReloadDistrSchedule, [this] { return downloadRetriesLeft_ != 0; },
            [this] {
                WaitToReload();
                logs_.Delete();
                --downloadRetriesLeft_;
            });
        m.On<DownloadFinished>(DownloadDistrSilent, WaitReloadDistrSchedule, kAlways,
                               Call(&Self::ReportFailedDownload));

        m.On<NewVerScreenUpdBtn>(ShowNewVersion, WaitConflictTasks, kAlways,
                                 [this] { SetNewVersionAvailable(false); });
        m.On<RemindMeLater>(ShowNewVersion, WaitRemindLaterSchedule, kAlways, Call(&Self::PutOff));
        m.On<ProblemListUpdBtn>({WaitRemindLaterSchedule, Stage1Failed}, WaitInteractInstRes, kAlways,
                                [this] {
                                    schedules_.RemoveNotifications();
                                    ReleaseSetupTask();
                                    Report(UpdateStep::InstallationStarted);
                                });

        m.On<SbsEnableFinished>(
            WaitSbsEnabled, WaitSilentInstRes,
            [](const SbsEnableFinished& event) { return event.result == tuva::sOk; },
            Call(&Self::StartSilentInstall));
        m.On<SbsEnableFinished>(
            WaitSbsEnabled, WaitStartInstall,
            [](const SbsEnableFinished& event) { return event.result == tuva::eOperationTimeout; },
            [this] {
                sbsSwitch_.Forget();
                schedules_.CreateStartInstall();
                values_.isTfuWithoutReboot = false;
            });
        m.On<SbsEnableFinished>(WaitSbsEnabled, kSameState, kAlways, [this] {
            sbsSwitch_.Forget();
            logs_.Delete();
            TUVA_TRACE(tracer(), 700)
                << "Main state machine stop, state: " << ProductUpdateStateName(WaitSbsEnabled);
        });
        m.On<InstStartSucceeded>(WaitSilentInstRes, kSameState, kAlways,
                                 [this](const InstStartSucceeded& event) {
                                     WatchSetupProcess(event.processId, SetupKind::Silent);
                                 });
        m.On<InstStartFailed>(WaitSilentInstRes, kSameState, kAlways,
                              [this] { std::ignore = Post(InstallFinished{.wasSilent = true}); });
        // The user interface has no say in what this logic installs.
        const auto wasSilent = [](const InstallFinished& event) { return event.wasSilent; };
        m.On<InstallFinished>(
            WaitSilentInstRes, Stage1Finished,
            [](const InstallFinished& event) {
                return event.wasSilent && event.errorCategory == SetupResult::kSuccess;
            },
            Call(&Self::FinishStage1));
        m.On<InstallFinished>(WaitSilentInstRes, Stage1FailedWaitSbs, wasSilent,
                              Call(&Self::EndFailedInstall));
        m.On<SbsDisableFinished>(Stage1FailedWaitSbs, WaitStartInstall, Call(&Self::MayRetryInstall),
                                 Call(&Self::PlanRetry));
        m.On<SbsDisableFinished>(Stage1FailedWaitSbs, Stage1Failed, kAlways, Call(&Self::GiveUpInstall));
        m.On<InstallFinished>(
            WaitInteractInstRes, WaitRemindLaterSchedule,
            [this](const InstallFinished& event) {
                return newVersionScreenEnabled_ && event.errorCategory == SetupResult::kNotInstalled &&
                       !values_.isUpdateFailed && values_.installRetryCount > 0;
            },
            Call(&Self::PutOff));
        m.On<InstallFinished>(WaitInteractInstRes, Stage1Failed, [](const InstallFinished& event) {
            return event.errorCategory != SetupResult::kSuccess;
        });

        m.Then(kSwitchable, Disabled, Call(&Self::IsSwitchedOff), Call(&Self::ForgetContent));
        m.Then(Disabled, WaitForNewVersion, Call(&Self::IsSwitchedOn), Call(&Self::LoadVersionContent));
        const auto refuse = [](result_t reason) {
            return [reason](const MigrationTryStart& event) { event.answer->store(reason); };
        };
        m.On<MigrationTryStart>(Stage1Finished, kSameState, kAlways, refuse(tuva::eNeedReboot));
        m.On<MigrationTryStart>({WaitSilentInstRes, WaitInteractInstRes}, kSameState, kAlways,
                                refuse(tuva::eProhibited));
        m.Then(WaitConflictTasks, WaitSbsEnabled, Call(&Self::TryLockStartInstall),
               [this] { EnableSbs(false); });
        m.On<MigrationTryStart>(kAnyState, kSameState, kAlways, Call(&Self::AllowMigration));
        m.On<GoingToStop>(kAnyState, Stopped, kAlways, [this] {
            if (setupTask_) setupTask_->Stop();
            oemCheck_.Stop();
        });
        m.On<SetupDownloaded>(kAnyState, kSameState, kAlways, [this] { values_.isSetupDownloaded = true; });
        m.On<InstallAllowed>(kAnyState, kSameState, kAlways, Call(&Self::SetInstallAllowed));
        m.On<InstallationLogs>(kAnyState, kSameState, kAlways,
                               [this](const InstallationLogs& event) { logs_.Keep(event.paths); });
        m.On<TracesEnabled>(kAnyState, kSameState, kAlways, Call(&Self::TraceState));

        // A start goes on with what the last run left.
        const auto afterReboot = [](const OnStartup& event) { return event.startupFlag; };
        m.On<OnStartup>(WaitFirstNtfSchedule, kSameState, missing(kFirstNotification),
                        Call(&Self::WaitForTurn));
        m.On<OnStartup>(WaitRemindLaterSchedule, kSameState, missing(kRemindMeLater),
                        Call(&Self::WaitToRemind));
        m.On<OnStartup>(WaitReloadDistrSchedule, kSameState, missing(kReloadDistributive),
                        Call(&Self::WaitToReload));
        m.On<OnStartup>(WaitStartInstall, kSameState, afterReboot, Call(&Self::WaitToInstall));
        m.On<OnStartup>({DownloadDistrSilent, WaitStartDownload}, WaitForNewVersion,
                        Call(&Self::IsOemScenario),
                        [this] { RemoveContent("Drop OEM content starting from intermediate state"); });
        m.On<OnStartup>({DownloadDistrSilent, WaitStartDownload}, WaitReloadDistrSchedule, kAlways,
                        Call(&Self::WaitToReload));
        m.On<OnStartup>(ShowNewVersion, WaitRemindLaterSchedule, kAlways, Call(&Self::WaitToRemind));
        m.On<OnStartup>(WaitForNewVersion, kSameState, kAlways, Call(&Self::TakeStoredResult));
        m.On<OnStartup>(
            WaitInteractInstRes, WaitRemindLaterSchedule,
            [this](const OnStartup& event) { return newVersionScreenEnabled_ && event.startupFlag; },
            [this] {
                TakePendingResult();
                PutOff();
            });
        m.On<OnStartup>(WaitInteractInstRes, kSameState, kAlways, Call(&Self::TakePendingResult));
        m.On<OnStartup>(WaitConflictTasks, WaitStartInstall, kAlways, Call(&Self::WaitToInstall));
        m.On<OnStartup>(
            WaitSbsEnabled, WaitFirstNtfSchedule, [this] { return !values_.isTfuWithoutReboot; },
            [this](const OnStartup& event) { std::ignore = Post(event); });
        m.On<OnStartup>(WaitSbsEnabled, kSameState, kAlways,
                        [this](const OnStartup& event) { EnableSbs(event.startupFlag); });
        m.On<OnStartup>(
            WaitSilentInstRes, kSameState, [](const OnStartup& event) { return !event.startupFlag; },
            [this] {
                BlockShutdown();
                std::ignore = ProcessSetupResult(SetupKind::Silent);
            });
        m.On<OnStartup>(WaitSilentInstRes, kSameState, kAlways, [this] {
            SetNewVersionAvailable(true);
            NotifyDriverInstaller();
            if (!ProcessSetupResult(SetupKind::Silent))
                std::ignore = Post(InstallFinished{.wasSilent = true, .retryBySchedule = true});
        });
        m.On<OnStartup>({Stage1Failed, Stage1FailedWaitSbs}, kSameState, afterReboot,
                        [this] { SetNewVersionAvailable(true); });
        m.On<OnStartup>(Stage1Finished, kSameState, kAlways, Call(&Self::AskForReboot));

        m.On<OemAnswer>(
            kAnyState, kSameState, [this](const OemAnswer& answer) { return oemCheck_.IsUsable(answer); },
            [this](const OemAnswer& answer) {
                TUVA_TRACE(tracer(), 700) << "Prepare OEM vercheck info";
                std::ignore = Post(VerCheckEvent{OemCheck::Announce(answer)});
            });
        m.On<SettingsChanged>(
            kAnyState, kSameState,
            [this] { return IsOemScenario() && agreements::IsEulaAccepted(*context().locator); },
            [this] { RemoveContent("Drop OEM content if Eula accepted"); });
        // After the stop it would be lost; so the next start does it.
        m.On<Work>(kRunning, kSameState, kAlways, [](const Work& work) { work.run(); });

        m.onEntered[ShowNewVersion] = Call(&Self::ShowVersion);
        m.onEntered[WaitRemindLaterSchedule] = [this] { SetNewVersionAvailable(true); };
        m.onEntered[WaitStartDownload] = [this] {
            CheckFreeSpace();
            schedules_.CreateSystemState();
        };
        m.onEntered[WaitConflictTasks] = [this] {
            CheckMachine();
            schedules_.CreateSystemState();
        };
        m.onExit[WaitRemindLaterSchedule] = [this] { remindLaterElapsed_ = false; };
        m.onExit[WaitStartDownload] =
            m.onExit[WaitConflictTasks] = [this] { schedules_.Remove(kSystemState); };
        m.onExit[DownloadDistrSilent] = [this] {
            if (setupTask_) setupTask_->CancelDownloading();
        };
        m.onExit[WaitSilentInstRes] = [this] {
            shutdownBlock_.reset();
            conditions_.UnlockStartInstall();
        };
        m.beforeTransition = [this](ProductUpdateState from, ProductUpdateState to) {
            TUVA_TRACE(tracer(), 700) << "Main state machine transition " << ProductUpdateStateName(from)
                                      << " -> " << ProductUpdateStateName(to);
            ReportStandstill();
            conditions_.blocking.Clear();
        };
        // The next run goes on from the state before the stop.
        m.afterTransition = [this](ProductUpdateState, ProductUpdateState to) {
            if (to == Stopped) return;
            values_.state = to;
            TUVA_TRACE(tracer(), 700) << "state set to " << ProductUpdateStateName(to);
        };

        // Before anybody else can post.
        values_.state = m.state();
        m.Enqueue(*startup_);
        m.Enqueue(SettingsChanged());
        main_.Publish();
    }

    // --- Conditions

    void SetPaid(const PaidNetwork& event) { conditions_.paidNetwork.Set(event.paid); }
    void SetSilent(const SilentBalloonMode& event) { conditions_.silentBalloonMode.Set(event.silent); }
    void SetInstallAllowed(const InstallAllowed& event) {
        conditions_.startBlockedByExternalLogic.Set(!event.allowed);
    }
    void AllowMigration(const MigrationTryStart& event) {
        event.answer->store(tuva::sOk);
        conditions_.migrationRunning.Set(true);
    }
    void CheckFreeSpace() {
        conditions_.CheckFreeSpace(tuva::GetEnvironmentString(context().environment.get(), u"%ProductRoot%"),
                                   values_.setupSize);
    }

    void CheckMachine() {
        conditions_.CheckBattery();
        CheckFreeSpace();
    }
    // Each is asked, so that the set names all reasons.
    bool MayDownload() {
        const bool isPaid = conditions_.paidNetwork.IsBlocking(),
                   isSilent = conditions_.silentBalloonMode.IsBlocking(),
                   isFull = conditions_.freeSpace.IsBlocking();
        return !isPaid && !isSilent && !isFull;
    }
    bool TryLockStartInstall() {
        return conditions_.TryLockStartInstall(
            Get<IRebootManager>(), Find<installer::IInstallerAvailability>(), values_.isTfuWithoutReboot);
    }

    // A new version needs the licence agreement, unless it is there to be agreed to.
    bool IsSwitchedOn() {
        return GetVersionUpdateEnabled() && (agreements::IsEulaAccepted(*context().locator) ||
                                             IsOemScenario() || (pending_ && pending_->IsOem()));
    }
    bool IsSwitchedOff() { return !IsSwitchedOn(); }

    // --- Waiting

    void WaitForTurn() { schedules_.CreateFirstNotification(values_.loadBalance, values_.firstStartupTime); }
    void WaitToReload() { schedules_.CreateReloadDistributive(); }
    void WaitToRemind() { schedules_.CreateRemindMeLater(values_.remindInDays); }
    void WaitToInstall() { schedules_.CreateStartInstall(); }
    void PutOff() {
        Report(UpdateStep::PutOff);
        ReleaseSetupTask();
        WaitToRemind();
    }

    // --- Statistics

    void Report(UpdateStep step) { statistics_.Send({.step = step, .applicationIdTo = values_.appIdTo}); }
    // It must not keep the update from going on.
    void ReportStandstill() {
        std::ignore = Guarded([this] { statistics_.SendCurrentState(); });
    }

    // --- The setup

    std::shared_ptr<ProductUpdateTask> GetSetupTask() {
        if (!setupTask_) {
            setupTask_ = std::make_shared<ProductUpdateTask>(
                std::make_shared<SetupEvents>(GetWeakSelf(), ++setupNumber_), *context().locator,
                tuva::InterfacePtr(tracer()));
        }
        setupTask_->EnsureSetupProcessWrapper();
        return setupTask_;
    }
    // What it still says is not heard any more.
    void ReleaseSetupTask() {
        ++setupNumber_;
        if (const auto task = std::exchange(setupTask_, nullptr)) task->Stop();
    }

    void StartDownload() {
        std::ignore = GetSetupTask()->PostDownloadVerInfoOrDistr(values_.distributiveUrl.Get(),
                                                                 values_.isSetupDownloaded, isBeta_);
    }
    void GiveUpDownload(const PaidNetwork& event) {
        SetPaid(event);
        ReleaseSetupTask();
    }
    void FinishDownload(std::uint32_t status, std::uint32_t errorCode, const SetupInfo& info) {
        TUVA_TRACE(tracer(), 700) << "OnDownloadDistributiveFinished, result: " << status;
        if (status == kDownloaded) {
            status = kUnreadable;
            std::ignore = Guarded([&] { status = CheckDownloadedSetup(info.distrPath); });
            if (status == kFits) {
                values_.isDistributiveDownloaded = true;
                values_.setupPath = info.distrPath;
                values_.setupSize = info.distrSize;
            }
        }
        std::ignore = Post(DownloadFinished{status, errorCode});
    }
    // Whether it is the one that was announced.
    SetupCheck CheckDownloadedSetup(const string16_t& path) {
        tuva::IServiceLocator& locator = *context().locator;
        const auto resources = tuva::Get<IStartupResourcesExtractor>(locator);
        string16_t version, product;
        tuva::Check(resources->GetStartupVersion(path, version));
        tuva::Check(resources->GetStartupString(path, product));
        const string16_t expected = values_.newVersion;
        if (IsOemScenario()) {
            values_.newVersion = version;
            const string16_t running = GetEnvironmentStringOrThrow(locator, u"%ProductVersion%");
            if (ParseVersion(running) >= ParseVersion(version)) {
                TUVA_TRACE(tracer(), 300) << "Got version " << version << ", but expected a newer one";
                return kOtherVersion;
            }
        } else if (!IsProductUpdateTestMode(locator) &&
                   (expected.empty() || ParseVersion(expected) != ParseVersion(version))) {
            TUVA_TRACE(tracer(), 300) << "Got version " << version << ", but expected " << expected;
            return kOtherVersion;
        }
        const string16_t expectedProduct = values_.newProductNameInternal;
        if (expectedProduct.empty() || product != expectedProduct) {
            TUVA_TRACE(tracer(), 300)
                << "Got internal product name " << product << ", but expected " << expectedProduct;
            return kOtherProduct;
        }
        return kFits;
    }
    void ReportFailedDownload(const DownloadFinished& event) {
        constexpr std::uint32_t kNotFound = 2, kNotDownloaded = 4;  // error categories
        logs_.ReportIfDue(Get<IErrorReportStarter>());
        logs_.Delete();
        statistics_.Send({.step = UpdateStep::Failed,
                          .errorCategory = event.result == kDistributiveNotFound ? kNotFound : kNotDownloaded,
                          .errorCode = event.detail,
                          .applicationIdTo = values_.appIdTo});
        TUVA_TRACE(tracer(), 700) << "Retry count is 0";
    }

    void ShowVersion() {
        // What an earlier presentation left is no answer to this one.
        std::ignore = PrepareUpdateStorageKey(*context().locator);
        std::ignore = GetSetupTask()->PostStartInteractive(values_.useSettingsFromInstalledVersion,
                                                           values_.distributiveExecutionArguments.Get());
    }

    void StartSilentInstall() {
        sbsSwitch_.Forget();
        values_.isForceUpdateInProgress = u"1";
        BlockShutdown();
        EnableAp(false);
        Report(UpdateStep::InstallationStarted);
        ReleaseSetupTask();
        if (auto* const host = Find<tuva::IInstallStartNotification>())
            std::ignore = host->OnInstallationStarting();
        std::ignore = GetSetupTask()->PostStartInstallation(
            values_.useSettingsFromInstalledVersion, values_.contentId.Get(), isBeta_,
            values_.isTfuWithoutReboot, values_.distributiveExecutionArguments.Get());
    }

    void BlockShutdown() {
        if (!shutdownBlock_ && Failed(Get<IShutdownBlocker>().Block(shutdownBlock_, 0)))
            TUVA_TRACE(tracer(), 300) << "Failed to block shutdown";
    }
    void EnableAp(bool enable) {
        apEnabled_ = enable;
        std::ignore = Get<IUpdatePatchesSwitch>().EnableAp(enable);
    }

    // Its result counts when it has ended, also if that was before; but not that of a `setup` that was given
    // up.
    void WatchSetupProcess(std::uint32_t processId, SetupKind kind, std::optional<std::uint32_t> setup = {}) {
        PushTask([this, processId, kind, setup] {
            if (!AwaitExit(processId)) return;
            std::ignore = Post(Work{[this, kind, setup] {
                if (setup && setup != setupNumber_) return;
                if (!ProcessSetupResult(kind))
                    std::ignore = Post(InstallFinished{.wasSilent = kind == SetupKind::Silent});
            }});
        });
    }
    // False when the stop comes first.
    bool AwaitExit(std::uint32_t processId) {
        using namespace winapi;
        TUVA_TRACE(tracer(), 700) << "Setup pid: " << processId;
        const tuva::windows::Handle process(OpenProcess(SYNCHRONIZE, FALSE, processId));
        if (!process) {
            const DWORD error = GetLastError();
            TUVA_TRACE(tracer(), 300) << "Failed to open process pid " << processId << ": " << error;
            return error == ERROR_INVALID_PARAMETER;  // there is none any more
        }
        const HANDLE events[] = {process.get(), stop_.get()};
        const bool ended = WaitForMultipleObjects(2, events, FALSE, INFINITE) == WAIT_OBJECT_0;
        if (ended) {
            TUVA_TRACE(tracer(), 700) << "Process finished, pid: " << processId;
        } else {
            TUVA_TRACE(tracer(), 700) << "Stop event";
        }
        return ended;
    }

    // --- The result of a setup

    // False when it has left none that can be read.
    bool ProcessSetupResult(SetupKind kind) {
        tuva::IServiceLocator& locator = *context().locator;
        return ProcessSetupResult(kind, kind == SetupKind::Silent ? MakeProductRegistryLocation(locator)
                                                                  : MakeSetupResultLocation(locator));
    }
    bool ProcessSetupResult(SetupKind kind, const UpdateRegistryLocation& location) {
        constexpr std::uint32_t kInstallChosen = 0xE001003D;
        const auto result = ReadSetupResult(location, tracer());
        if (!result) return false;
        TUVA_TRACE(tracer(), 700) << "Err cat: " << result->errorCategory
                                  << ", err code: " << result->errorCode
                                  << ", was silent: " << result->wasSilent
                                  << ", is retriable: " << result->isErrorRetriable
                                  << ", is agreement wizard: " << (kind == SetupKind::Presentation)
                                  << ", was installed from NC: " << result->wasStartedFromNC
                                  << ", was OEM update scenario: " << result->wasOemUpdateScenario;
        if (!result->isErrorRetriable) {
            if (kind == SetupKind::Presentation) {
                std::ignore =
                    result->errorCode == kInstallChosen ? Post(NewVerScreenUpdBtn()) : Post(RemindMeLater());
                return true;
            }
            ReportResult(*result);
            values_.lastUpdateErrorCat = result->errorCategory;
            values_.lastErrorTimeUtc = tuva::DateTime::Now();
        }
        std::ignore = Post(InstallFinished{.wasSilent = kind == SetupKind::Silent,
                                           .errorCategory = result->errorCategory,
                                           .retryNotCounted = result->isErrorRetriable});
        return true;
    }
    void ReportResult(const SetupResult& result) {
        UpdateReport report{.errorCategory = result.errorCategory, .errorCode = result.errorCode};
        if (result.errorCategory == SetupResult::kSuccess) {
            report.step = UpdateStep::Succeeded;
            report.campaignId = GetInstalledByTfuCampaignId(*context().locator);
            const auto build = tuva::Get<ICustomBuildInfoProvider>(*context().locator);
            if (Failed(build->GetApplicationId(report.applicationIdTo))) report.applicationIdTo = 0;
        } else {
            report.step = UpdateStep::Failed;
            report.campaignId = values_.contentId;
            report.applicationIdTo = values_.appIdTo;
            if (result.errorCategory != SetupResult::kNotInstalled) values_.isUpdateFailed = true;
        }
        statistics_.Send(std::move(report));
    }
    // Of the setup that the user had started.
    void TakePendingResult() {
        std::ignore = ProcessSetupResult(SetupKind::ByUser);
        MakeSetupResultLocation(*context().locator).RemoveRegistryNode();
    }
    // Of whatever setup brought this version.
    void TakeStoredResult() {
        for (const UpdateRegistryLocation& location : GetSetupResultLocations(*context().locator)) {
            if (!ProcessSetupResult(SetupKind::ByUser, location)) continue;
            location.RemoveRegistryNode();
            break;
        }
        values_.isForceUpdateInProgress = u"0";
    }

    // --- After the silent installation

    void FinishStage1(const InstallFinished& event) {
        NotifyDriverInstaller();
        AskForReboot();
        DisableIds();
        logs_.Delete();
        detail::FlushRegistry(tracer());
        ShowResult(event.errorCategory);
        schedules_.Remove(kHangDetection);
    }
    void EndFailedInstall(const InstallFinished& event) {
        NotifyDriverInstaller();
        values_.isForceUpdateInProgress = u"0";
        SwitchSbs(tuva::SideBySide::Off, [event](result_t) { return SbsDisableFinished{event}; });
        EnableAp(true);
    }
    bool MayRetryInstall(const SbsDisableFinished& event) {
        return event.installation.errorCategory != SetupResult::kNeverRetried &&
               (event.installation.retryNotCounted || values_.installRetryCount > 0);
    }
    void PlanRetry(const SbsDisableFinished& event) {
        sbsSwitch_.Forget();
        const std::int32_t left = values_.installRetryCount;
        if (!event.installation.retryNotCounted && left > 0) values_.installRetryCount = left - 1;
        if (event.installation.retryBySchedule) WaitToInstall();
        logs_.Delete();
    }
    void GiveUpInstall(const SbsDisableFinished& event) {
        const std::uint32_t category = event.installation.errorCategory;
        sbsSwitch_.Forget();
        SetNewVersionAvailable(true);
        MakeSetupResultLocation(*context().locator).RemoveRegistryNode();
        MakeProductRegistryLocation(*context().locator).RemoveRegistryNode();
        if (category != SetupResult::kNotInstalled) logs_.ReportIfDue(Get<IErrorReportStarter>());
        logs_.Delete();
        ShowResult(category);
        schedules_.Remove(kHangDetection);
    }

    void EnableSbs(bool withoutReboot) {
        SwitchSbs(withoutReboot ? tuva::SideBySide::OnWithoutReboot : tuva::SideBySide::On,
                  [](result_t result) { return SbsEnableFinished{result}; });
    }
    // Both ways end with an event.
    template <class MakeEvent>
    void SwitchSbs(tuva::SideBySide to, MakeEvent makeEvent) {
        auto* const protection = Find<tuva::ISideBySideProtectionSwitch>();
        const bool isSkipped = IsSbsSwitchSkipped(*context().locator);
        if (!protection || !values_.isTfuWithoutReboot || isSkipped) {
            TUVA_TRACE(tracer(), 700)
                << "Skip switching SBS to " << static_cast<std::uint32_t>(to)
                << ", no reboot: " << values_.isTfuWithoutReboot.Get()
                << ", switch: " << (protection != nullptr) << ", force skip: " << isSkipped;
            std::ignore = Post(makeEvent(tuva::sOk));
            return;
        }
        sbsSwitch_.Start(*protection, to, [self = GetWeakSelf(), this, makeEvent](result_t result) {
            if (const auto alive = self.lock()) std::ignore = Post(makeEvent(result));
        });
    }

    void NotifyDriverInstaller() {
        if (auto* const drivers = Find<tuva::IDriverInstaller>()) std::ignore = drivers->NotifySetupEnded();
    }
    void AskForReboot() {
        if (values_.isTfuWithoutReboot) return;
        const ProductStateWriterGuard states(Get<IProductStateWriter>());
        tuva::Check(states->Set("ProductForceUpdateNeedReboot", IProductStateWriter::kRaise));
    }
    void ShowResult(std::uint32_t category) {
        constexpr std::uint32_t kLastCategory = 12;
        if (category > kLastCategory) {
            TUVA_TRACE(tracer(), 300) << "Unknown setup::ErrorCategory: " << category;
            category = SetupResult::kUnknown;
        }
        TUVA_TRACE(tracer(), 700) << "Show balloon, id: " << kUpdateFinishedNotification
                                  << ", err cat: " << category;
        std::ignore = TUVA_TRY(
            tracer(), Get<IBalloonQueue>().Push(kUpdateFinishedNotification,
                                                tuva::any_struct_t(UpdateFinished{category}), 0, {}));
    }
    void DisableIds() {
        constexpr char kIds[] = "ids";
        auto* const tasks = context().container->GetTaskManager();
        ost::IdsSettings settings;
        if (!tasks || Failed(tasks->GetProfileInfo(kIds, settings)) || !settings.enabled) return;
        settings.enabled = 0;
        const result_t stored = TUVA_TRY(
            tracer(), ost_tuva::OstrelErrorToTuvaResult(tasks->SetProfileInfo(kIds, settings, nullptr, 0)));
        if (Succeeded(stored)) TUVA_TRACE(tracer(), 700) << "vxids disabled";
    }
    // The new version has none of the bases' last updates.
    void StartUpdater() {
        constexpr std::uint32_t kAfterUpdate = 6;  // a type of schedules
        auto* const tasks = context().container->GetTaskManager();
        ost::cTaskSchedule schedule;
        if (!tasks || Failed(tasks->GetProfileInfo(kUpdaterTask, schedule))) {
            TUVA_TRACE(tracer(), 300) << "Failed to obtain updater scheduler params";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Updater schedule mode: " << static_cast<std::uint32_t>(schedule.mode)
                                  << ", type: " << schedule.type;
        if (schedule.mode != ost::ScheduleMode::Automatic &&
            (schedule.mode != ost::ScheduleMode::ByTime || schedule.type != kAfterUpdate)) {
            TUVA_TRACE(tracer(), 700) << "Skip run bases update after tfu because of updater scheduler mode";
            return;
        }
        std::ignore = TUVA_TRY(tracer(), Get<IUpdateController>().StartUpdater(updater_io_mode::NormalLevel));
    }

    // --- Announcements

    static VersionContent FromMessages(::ipm::IContentArray* contents) {
        VersionContent content{.source = ContentSource::Messages};
        std::uint32_t count = 0;
        if (contents) tuva::Check(contents->GetCount(count));
        if (count == 0) return content;
        tuva::InterfacePtr<::ipm::IContent> first;
        tuva::Check(contents->GetItem(0, first));
        tuva::any_struct_t held;
        tuva::Check(first->GetContent(held));
        if (const auto* const announcement = held.As<::ipm::VerCheck>()) content.announcement = *announcement;
        return content;
    }

    void SubscribeToMessages() {
        TUVA_TRACE(tracer(), 700) << "Using real IPM";
        auto* const service = &Get<::ipm::IIpmService>();
        auto* const sink = SinkOf<::ipm::IContentUpdatesEvents>();
        std::ignore = AddSubscription(
            TUVA_TRY(tracer(), service->SubscribeToContentUpdates(::ipm::VerCheck::kSerId, nullptr, sink)),
            [service, sink] { return service->UnsubscribeFromContentUpdates(sink); },
            ::ipm::IContentUpdatesEvents::kIid, ::ipm::IIpmService::kIid);
    }

    // The announcement that is current now.
    void LoadVersionContent() {
        tuva::IServiceLocator& locator = *context().locator;
        if (HasTestXmlPath(locator)) {
            VersionContent content{.source = ContentSource::TfuConfig};
            const result_t result = LoadTestVerCheck(locator, content.announcement);
            TUVA_TRACE(tracer(), 700)
                << "LoadTestXml result: " << result << ", contentId: " << content.announcement.contentId
                << ", url: " << content.announcement.distributiveUrl;
            std::ignore = Post(VerCheckEvent{std::move(content)});
            return;
        }
        if (IsProductUpdateTestMode(locator)) SearchCampaigns();

        tuva::InterfacePtr<::ipm::IContentArray> contents;
        const result_t result =
            Get<::ipm::IIpmService>().GetCustomizableContent(::ipm::VerCheck::kSerId, nullptr, contents);
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Failed to get content, err: " << result;
            return;
        }
        if (result == tuva::sFalse) TUVA_TRACE(tracer(), 700) << "no content";
        std::ignore = Post(VerCheckEvent{FromMessages(result == tuva::sOk ? contents.get() : nullptr)});
    }

    void SearchCampaigns() {
        auto* const filter = Find<IUpdatableSettingsFilter>();
        tuva::Check(filter != nullptr);
        if (auto content = campaigns_.Search(*filter)) std::ignore = Post(VerCheckEvent{std::move(*content)});
    }

    bool IsDifferent(const VerCheckEvent& event) { return content_.IsDifferent(event.content); }
    void KeepPending(const VerCheckEvent& event) { pending_ = event.content; }
    bool HasPending() { return pending_.has_value(); }
    bool IsUsable() { return pending_ && content_.IsApplicable(*pending_); }
    bool IsOemScenario() { return content_.IsOemScenario(); }

    void ApplyPending() {
        TUVA_TRACE(tracer(), 700) << "Content added/replaced";
        RemoveContent("content replaced");
        content_.Store(*pending_,
                       IsFeatureFlagEnabled(Find<IFeatureFlags>(), "dovhux.bl.TfuWithoutReboot", tracer()));
        if (!pending_->IsOem()) {
            WaitForTurn();
            Report(UpdateStep::Announced);
        }
        EndPending();
    }
    void RejectPending() {
        RemoveContent("Content not valid and not same");
        EndPending();
    }
    void ForgetContent() { RemoveContent("Update notifications disabled"); }
    void EndPending() {
        pending_.reset();
        conditions_.UnlockStartInstall();
        sbsSwitch_.Cancel();
    }

    void RemoveContent(std::string_view reason) {
        if (!content_.Exists()) return;
        TUVA_TRACE(tracer(), 700) << "Content removed, reason: " << reason;
        SetNewVersionAvailable(false);
        schedules_.RemoveNotifications();
        content_.Reset();
        ReleaseSetupTask();
        RemoveDistributive();
    }

    void SetNewVersionAvailable(bool available) {
        {
            const ProductStateWriterGuard states(Get<IProductStateWriter>());
            tuva::Check(available ? states->Set(kNewVersionAvailable, IProductStateWriter::kRaise)
                                  : states->Clear(kNewVersionAvailable));
        }
        values_.isNewVersionAvailable = available;
    }

    void RemoveDistributive() {
        string16_t path = tuva::GetEnvironmentString(context().environment.get(), u"%Temp%");
        if (path.empty()) {
            TUVA_TRACE(tracer(), 300) << "Can't remove the distributive: no temporary folder";
            return;
        }
        tuva::filesystem::PathAppend(path, u"Setup");
        const result_t result = tuva::filesystem::RemoveAll(path);
        TUVA_TRACE(tracer(), 700) << "Removed distr, path: " << path << ", res: " << result;
    }

    // --- The rest

    // The setup of this version could not remove the previous one.
    void ReportFailedUninstallation() {
        const string16_t log = values_.prevVerUninstLogPath;
        if (!values_.isPrevVerUninstFailed || log.empty()) return;
        if (tuva::filesystem::IsExists(log) == tuva::sOk) {
            std::ignore = Get<IErrorReportStarter>().StartErrorReport({log}, ErrorReportType::Cleanup);
            std::ignore = TUVA_TRY(tracer(), tuva::filesystem::DeleteFile(log));
        }
        values_.prevVerUninstLogPath = {};
    }

    result_t SetEnvironmentString(const char16_t* name, std::u16string_view value) {
        using namespace winapi;
        const std::scoped_lock lock(generalLock_);
        tuva::windows::RegKey key;
        const result_t opened =
            key.Open(HKEY_LOCAL_MACHINE, product_info::GetProductInfo().GetProductEnvironmentRegistryPath(),
                     KEY_WRITE);
        if (Failed(opened)) return opened;
        const string16_t text(value);
        return tuva::windows::ResultCodeFromSystemError(
            RegSetValueExW(key.get(), name, 0, REG_SZ, text.c_str(),
                           static_cast<DWORD>((text.size() + 1) * sizeof(char16_t))));
    }

    void TraceState() {
        const auto trace = [this](const char* label, const auto& value) {
            TUVA_TRACE(tracer(), 700) << label << ": " << value;
        };
        trace("Init state", GetName(main_.Find() ? InitState::Initialized : InitState::NotInitialized));
        trace("Logic state", ProductUpdateStateName(values_.state));
        if (!content_.Exists()) {
            TUVA_TRACE(tracer(), 700) << "No active content";
            return;
        }
        trace("Content id", values_.contentId.Get());
        trace("Content source", static_cast<std::uint32_t>(values_.contentSource.Get()));
        trace("Content etag", values_.oemContentCachedEtag.Get());
        trace("New internal product name", values_.newProductNameInternal.Get());
        trace("New ver", values_.newVersion.Get());
        trace("Distr url", values_.distributiveUrl.Get());
        trace("Skip acceptance", values_.skipEulaAcceptance.Get());
        trace("Use ziva", values_.useSettingsFromInstalledVersion.Get());
        trace("Last err cat", values_.lastUpdateErrorCat.Get());
        trace("Is setup loaded", values_.isSetupDownloaded.Get());
        trace("Is distr loaded", values_.isDistributiveDownloaded.Get());
    }

    UpdateValues values_{tuva::Get<IBlPersistentStorage>(*context().locator)};
    StoredContent content_{values_, *context().locator, tracer()};
    UpdateSchedules schedules_{Get<IScheduler>(), *context().locator, tracer()};
    Campaigns campaigns_{*context().locator, tracer()};
    Preconditions conditions_{tracer()};
    UpdateStatistics statistics_{values_,
                                 content_,
                                 conditions_.blocking,
                                 schedules_,
                                 Get<statistics::IErrorInfoStatisticsSender>(),
                                 *context().locator,
                                 tracer()};
    AfterUpgrade afterUpgrade_{values_, statistics_, *context().locator, tracer()};
    OemCheck oemCheck_{values_, schedules_, *context().locator, tracer()};
    CoInstall coInstall_{tracer()};
    const bool isBeta_ =
        tuva::GetEnvironmentString(context().environment.get(), u"%ProductStatus%") == u"beta";
    std::atomic<bool> apEnabled_ = true;
    std::atomic<bool> newVersionScreenEnabled_ = true;
    tuva::windows::Event stop_;

    // Of the first machine.
    std::optional<OnStartup> startup_;
    bool guiReadySeen_ = false;
    // Of the second one: an announcement that waits for a state in which it can be taken.
    std::optional<VersionContent> pending_;
    bool remindLaterElapsed_ = false;
    int downloadRetriesLeft_ = 2;  // in this run
    std::shared_ptr<ProductUpdateTask> setupTask_;
    std::uint32_t setupNumber_ = 0;
    InstallLogs logs_{values_, *context().locator, tracer()};
    SbsSwitch sbsSwitch_{tracer()};
    tuva::InterfacePtr<tuva::IObject> shutdownBlock_;

    LateMachine<InitState> init_;
    LateMachine<ProductUpdateState> main_;
};

// What a setup says. It may do so when the logic has gone, or has given it up.
class ProductUpdate::SetupEvents final : public ISetupEventsSink {
public:
    SetupEvents(std::weak_ptr<LogicBase> logic, std::uint32_t setup)
        : logic_(std::move(logic)), setup_(setup) {}

    void OnSetupDownloaded() override { Tell(SetupDownloaded()); }
    result_t OnDownloadEvent(std::uint32_t status, std::uint32_t errorCode, const SetupInfo& info) override {
        return Do([=](ProductUpdate& update) { update.FinishDownload(status, errorCode, info); });
    }
    void OnInstallationStartFailed(result_t result) override { Tell(InstStartFailed{result}); }
    void OnInstallationStarted(std::uint32_t processId) override { Tell(InstStartSucceeded{processId}); }
    void OnInstallationLogs(const tuva::vector_t<string16_t>& paths) override {
        Tell(InstallationLogs{paths});
    }
    void OnInteractiveSetupStarted(std::uint32_t processId) override {
        std::ignore = Do([=, setup = setup_](ProductUpdate& update) {
            update.WatchSetupProcess(processId, SetupKind::Presentation, setup);
        });
    }

private:
    template <class Event>
    void Tell(Event event) {
        std::ignore = Do([event](ProductUpdate& update) { std::ignore = update.Post(event); });
    }
    result_t Do(std::function<void(ProductUpdate&)> action) {
        const auto alive = std::static_pointer_cast<ProductUpdate>(logic_.lock());
        if (!alive) return tuva::sOk;
        return alive->Post(Work{[update = alive.get(), setup = setup_, action = std::move(action)] {
            if (setup == update->setupNumber_) action(*update);
        }});
    }

    const std::weak_ptr<LogicBase> logic_;
    const std::uint32_t setup_;
};

}  // namespace

extern const LogicRegistryRecord kProductUpdate = LogicRegistryRecord::Of<ProductUpdate>();

}  // namespace bl::product_update
