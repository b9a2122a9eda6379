#include "bl/agreements/agreements_service.h"
#include "bl/core/product_info.h"
#include "ostrel/records/config.h"
#include "ostrel/services.h"
#include "product_update_logic.h"
#include "switches.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/windows_error.h"

namespace bl::product_update {

using tuva::result_t;
using tuva::string16_t;

namespace {

constexpr char16_t kSwitch[] = u"IsVersionUpdateEnabled";  // in the product's environment

constexpr std::uint32_t kVpnEndMs = 60'000;  // a change of location disconnects only briefly

result_t SetEnvironmentString(const char16_t* name, std::u16string_view value) {
    using namespace winapi;
    tuva::windows::RegKey key;
    const result_t opened = key.Open(
        HKEY_LOCAL_MACHINE, product_info::GetProductInfo().GetProductEnvironmentRegistryPath(), KEY_WRITE);
    if (Failed(opened)) return opened;
    const string16_t text(value);
    return tuva::windows::ResultCodeFromSystemError(RegSetValueExW(
        key.get(), name, 0, REG_SZ, text.c_str(), static_cast<DWORD>((text.size() + 1) * sizeof(char16_t))));
}

}  // namespace

ProductUpdate::ProductUpdate(Context context) : Logic(std::move(context)) {
    tuva::Check(stop_.Create(false));
    // If the announced version is already running, the update machine drops the announcement in this state.
    if (content_.IsInstalled()) values_.state = ProductUpdateState::WaitForNewVersion;
}

void ProductUpdate::Shutdown() {
    std::ignore = stop_.Set();
    oemCheck_.Stop();
    Logic::Shutdown();
    // From here on, no other thread uses these.
    machine_.End();
    setups_.Release();
}

// --- The user interface

result_t ProductUpdate::OnUiButton(UiButton button) {
    return Guarded([&] {
        switch (button) {
            case UiButton::ProblemListUpdate: {
                const auto answer = std::make_shared<std::atomic<result_t>>(tuva::sOk);
                const EventWait wait;
                machine_.Post(ProblemListUpdBtn{answer, wait.Ticket()});
                TUVA_TRACE(tracer(), 700) << "Wait for ProblemListUpdBtn event processing";
                wait.Wait(stop_.get());
                return answer->load();
            }
            case UiButton::NewVersionScreenUpdate:
                return Post(NewVerScreenUpdBtn());
            case UiButton::RemindMeLater:
                return Post(RemindMeLater());
        }
        return tuva::eInvalidArgument;
    });
}

result_t ProductUpdate::GetSetupCommandLine(SetupStart start, string16_t& path, string16_t& arguments) {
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
result_t ProductUpdate::OnSetupStarted(std::uint32_t processId) {
    return Guarded([&] { setups_.WatchUsersSetup(processId); });
}

result_t ProductUpdate::IsNewVersionAvailable(bool& available) {
    return Guarded([&] { available = values_.isNewVersionAvailable; });
}

result_t ProductUpdate::GetLastUpdateResult(std::uint32_t& errorCategory, tuva::DateTime& time) {
    return Guarded([&] {
        errorCategory = ShownCategory(values_.lastUpdateErrorCat);
        const tuva::DateTime last = values_.lastErrorTimeUtc;
        if (!last.IsValid()) return tuva::sFalse;
        time = last;
        TUVA_TRACE(tracer(), 700) << "GetLastUpdateResult, err cat: " << errorCategory << ", time: " << time;
        return tuva::sOk;
    });
}
result_t ProductUpdate::ShouldNotifyPrevVersionUninstallFailed() {
    return Guarded([&] {
        const std::scoped_lock once(values_.isNotifiedAlready);
        if (values_.isNotifiedAlready) return tuva::sFalse;
        values_.isNotifiedAlready = true;
        return values_.isPrevVerUninstFailed ? tuva::sOk : tuva::sFalse;
    });
}

// --- The user interface after an upgrade

result_t ProductUpdate::ShouldShowUpgradeSuccess(bool& show) {
    return Guarded([&] { show = afterUpgrade_.ShouldShow(); });
}
result_t ProductUpdate::GetUpgradeSuccessKind(std::uint32_t& kind) {
    return Guarded([&] { kind = afterUpgrade_.GetKind(); });
}
result_t ProductUpdate::ResetUpgradeSuccess() {
    return Guarded([&] { afterUpgrade_.SetShown(); });
}
result_t ProductUpdate::GetAgreementIdsToShow(Texts& ids) {
    return Guarded([&] {
        const auto found = afterUpgrade_.GetAgreements().toShow;
        ids.assign(found.begin(), found.end());
    });
}
result_t ProductUpdate::GetAgreementIdsToRead(Texts& ids) {
    return Guarded([&] {
        const auto found = afterUpgrade_.GetAgreements().toRead;
        ids.assign(found.begin(), found.end());
    });
}
result_t ProductUpdate::AreAgreementsChanged(bool& changed) {
    return Guarded([&] { changed = values_.tfuAgreementsWereChanged != 0; });
}
result_t ProductUpdate::GetWhatsNewPages(tuva::vector_t<std::uint32_t>& pages) {
    return Guarded([&] { pages = afterUpgrade_.GetWhatsNewPages(); });
}
result_t ProductUpdate::ShouldShowWhatsNew(bool& show) {
    return Guarded([&] { show = afterUpgrade_.ShouldShowWhatsNew(); });
}
result_t ProductUpdate::GetProductType(string16_t& type) {
    return Guarded([&] { type = afterUpgrade_.GetProductType(); });
}
result_t ProductUpdate::GetUpgradedFromVersionText(string16_t& version) {
    return Guarded([&] {
        version = afterUpgrade_.GetPreviousVersion();
        return version.empty() ? tuva::sFalse : tuva::sOk;
    });
}
result_t ProductUpdate::GetPromoFlags(std::uint32_t& flags) {
    return Guarded([&] {
        flags = IsFeatureFlagEnabled(Find<IFeatureFlags>(), "dovhux.bl.TarqCoinstall", tracer()) &&
                coInstall_.IsOffered(Find<tuva::ITarqPromoTrigger>());
    });
}
result_t ProductUpdate::SetTarqCoInstall(std::uint32_t flags) {
    return Guarded([&] {
        const bool install = flags & 1;
        coInstall_.Choose(install, Find<tuva::ITarqPromoTrigger>());
        if (!content_.IsOemScenario() && Find<IUiStatisticsSender>()) coInstall_.Report(install);
        ScheduleUiStatistics();
    });
}

result_t ProductUpdate::CanStartMigration() {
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

result_t ProductUpdate::Subscribe(IProductUpdateEvents* sink) {
    TUVA_TRACE(tracer(), 700) << "On new subscriber, has subscr: " << guiReadySeen_.load();
    const result_t result = EventSource::Subscribe(sink);
    std::ignore = PostInit(GuiReady());
    return result;
}

// --- Enabling updates

result_t ProductUpdate::SetVersionUpdateEnabled(bool enabled) {
    const result_t result = TUVA_TRY(tracer(), SetEnvironmentString(kSwitch, enabled ? u"1" : u"0"));
    return Failed(result) ? result : Post(SettingsChanged());
}
bool ProductUpdate::GetVersionUpdateEnabled() {
    return product_info::GetProductInfo().GetUInt32(kSwitch, 1) != 0;
}

void ProductUpdate::HoldVersionUpdates(bool hold) {
    if (isHeld_.exchange(hold) != hold) std::ignore = Post(SettingsChanged());
}

// --- Product lifecycle

result_t ProductUpdate::OnProductReady() {
    return Guarded([&] {
        conditions_.silentBalloonMode.Set(Get<IBalloonSilentMode>().IsSilent());
        const ProductUpdateState state = values_.state;
        if (state == ProductUpdateState::WaitSilentInstRes || state == ProductUpdateState::Stage1Finished)
            EnableAp(false);
        ReportFailedUninstallation();
        BuildInitMachine();
        if (Failed(Logic::Subscribe<vesp::IActionDecidersOnVpnConnectionEvents>()))
            TUVA_TRACE(tracer(), 700) << "Conditions extension not found";
    });
}
result_t ProductUpdate::OnStartupDelayed() {
    return Guarded([&] {
        StartupType type{};
        Get<IBl>().GetStartKind(type);
        const auto wasStartup = [this] { return startup_.load().has_value(); };
        TUVA_TRACE(tracer(), 700) << "OnStartupDelayed begin, was startup: " << wasStartup()
                                  << ", startupType: " << static_cast<std::uint32_t>(type);
        const result_t posted = PostInit(OnStartup{type != StartupType::NotFirstStartInSession});
        TUVA_TRACE(tracer(), 700) << "OnStartupDelayed end, was startup: " << wasStartup();
        return posted;
    });
}
result_t ProductUpdate::OnTracesEnabled() {
    TUVA_TRACE(tracer(), 700) << "Traces enabled";
    return PostInit(TracesEnabled());
}
result_t ProductUpdate::OnGoingToStop() {
    std::ignore = stop_.Set();
    vpnEnd_.Close();
    return Guarded([&] { machine_.PostStop(); });
}

// --- Conditions for an update

result_t ProductUpdate::OnVpnDisconnectedChanged(bool disconnected) {
    TUVA_TRACE(tracer(), 700) << "Start install allowed: " << disconnected;
    return Guarded([&] {
        const bool wasOff = vpnIsOff_.exchange(disconnected);
        if (disconnected && wasOff) return;
        if (disconnected) return vpnEnd_.Set(kVpnEndMs);
        vpnEnd_.Cancel();
        std::ignore = PostInit(InstallAllowed{false});
    });
}
void ProductUpdate::OnVpnEnded() {
    // If the VPN reconnects after the first check, its event may already have been posted, so check again.
    if (vpnIsOff_) std::ignore = PostInit(InstallAllowed{true});
    if (!vpnIsOff_) std::ignore = PostInit(InstallAllowed{false});
}
result_t ProductUpdate::OnPaidStatusChanged(PaidStatus status) {
    return status == PaidStatus::Unknown ? tuva::sOk : Post(PaidNetwork{status == PaidStatus::Paid});
}
result_t ProductUpdate::OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable&) {
    return Post(SettingsChanged());
}
result_t ProductUpdate::OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) {
    return fact.agreementId == agreements::kEula && fact.accepted ? Post(SettingsChanged()) : tuva::sOk;
}

result_t ProductUpdate::OnScheduledEvent(std::uint32_t id) {
    switch (id) {
        case kFirstNotification:
        case kRemindMeLater:
        case kReloadDistributive:
        case kStartInstall:
        case kSecondStage:
            // The update machine removes the schedule, so that it fires again if the product stops first.
            std::ignore = Post(Work{[this, id] { schedules_.Remove(ScheduleId{id}); }});
            [[fallthrough]];
        case kSystemState:
            return Post(NtfSchedule{id});
        case kHangDetection:
            return Guarded([&] { statistics_.SendCurrentState(); });
        case kDeferredStatistics:
            return Guarded([&] { statistics_.SendDeferred(true); });
        case kUiStatistics:
            return Guarded([&] {
                if (content_.IsOemScenario()) {
                    TUVA_TRACE(tracer(), 700) << "TrySendUIStat: skip sending stat for OEM";
                    return;
                }
                coInstall_.Send(Find<IUiStatisticsSender>());
            });
        case kOemCheck:
            // The server may respond slowly.
            return Guarded([&] {
                PushTask([this] {
                    if (const auto answer = oemCheck_.Ask()) machine_.Post(*answer);
                });
            });
        default:
            return tuva::sOk;
    }
}

// --- Tasks and component updates that must not run during an installation

result_t ProductUpdate::OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo*) {
    ConflictTaskLock* const lock = conditions_.FindLock(ost::ToUtf8(task.name));
    return !lock || lock->TryStart() ? tuva::sOk : tuva::eOperationCancelled;
}
// Releases the lock if another subscriber refused the start. Running tasks keep it, because the task manager
// never asks about them.
result_t ProductUpdate::OnTaskStartDecided(const ost::cProfileBase& task, const ost::cTaskStartInfo*,
                                           result_t decision) {
    return Failed(decision) ? OnTaskFinishedOrBasesUpdated(task) : tuva::sOk;
}
result_t ProductUpdate::OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) {
    ConflictTaskLock* const lock = conditions_.FindLock(ost::ToUtf8(task.name));
    if (!lock) return tuva::sOk;
    lock->Stop();
    conditions_.blocking.Report(lock->condition, false);
    return PostInit(NtfSchedule{kSystemState});
}

bool ProductUpdate::IsComponentAllowed(std::u16string_view name) {
    if (name != u"SIDRV" || apEnabled_) return true;
    TUVA_TRACE(tracer(), 700) << "SIDRV update is blocked by TFU";
    return false;
}

// --- After an installation

result_t ProductUpdate::OnPostInstall(InstallReason reason) {
    return Guarded([&] {
        afterUpgrade_.Decide();
        if (!afterUpgrade_.ShouldShow()) return;
        if (auto* const host = Find<tuva::IUpgradeNotification>()) std::ignore = host->OnUpgraded();
        if (reason == InstallReason::SilentUpdate) StartUpdater();
        afterUpgrade_.KeepAnswersOfOldVersions();
    });
}
// Keeps intrusion detection off until the new version runs or its installation has failed. If the user turns
// it on before, that takes effect afterwards.
result_t ProductUpdate::OnCustomizeSettings(std::string_view, ost::Serializable& settings, std::int32_t,
                                            ost::CustomizeReason, void*) {
    return Guarded([&] {
        auto* const ids = ost::Cast<ost::IdsSettings>(&settings);
        if (!ids || !ids->enabled || values_.state != ProductUpdateState::Stage1Finished) return;
        values_.areIdsDisabled = true;
        ids->enabled = 0;
    });
}

// --- The initialization machine

std::string_view ProductUpdate::GetName(InitState state) {
    constexpr std::string_view kNames[] = {"NotInitialized", "Initializing", "Initialized"};
    return kNames[static_cast<std::uint32_t>(state)];
}

void ProductUpdate::BuildInitMachine() {
    using enum InitState;
    const auto forward = [this](const auto& event) { machine_.Post(event); };
    auto& m = init_.Build(NotInitialized, StateSet<InitState>{NotInitialized, Initializing, Initialized},
                          tuva::InterfacePtr(tracer()));

    m.On<OnStartup>(NotInitialized, kSameState, kAlways,
                    [this](const OnStartup& event) { startup_ = event; });
    m.On<GuiReady>(NotInitialized, kSameState, kAlways, [this] { guiReadySeen_ = true; });
    m.Then(
        NotInitialized, Initializing, [this] { return startup_.load() && guiReadySeen_; },
        [this] {
            if (values_.firstStartupTime == 0)
                values_.firstStartupTime = tuva::DateTime::Now().ToEpochSeconds();
        });
    m.Then(Initializing, Initialized, kAlways, [this] { Initialize(); });
    m.On<SilentBalloonMode>(Initialized, kSameState, kAlways, forward);
    m.On<MigrationTryStart>(Initialized, kSameState, kAlways, forward);
    m.On<InstallAllowed>(Initialized, kSameState, kAlways, forward);
    m.On<TracesEnabled>(Initialized, kSameState, kAlways, forward);
    m.On<GuiReady>(Initialized, kSameState, kAlways, forward);
    m.On<NtfSchedule>(Initialized, kSameState, kAlways, forward);
    m.On<TracesEnabled>(kAnyState, kSameState, kAlways, [this] { machine_.TraceState(); });
    AddConditionRules(m, conditions_);

    m.beforeTransition = [this](InitState from, InitState to) {
        TUVA_TRACE(tracer(), 700) << "Init state machine transition " << GetName(from) << " -> "
                                  << GetName(to);
    };
    init_.Publish();
}

void ProductUpdate::Initialize() {
    if (!schedules_.Exists(kHangDetection)) ReportStandstill();
    machine_.Start(*startup_.load());
    // The update machine is in use now. An exception would run this function again.
    for (const auto step : {&ProductUpdate::FollowEvents, &ProductUpdate::SubscribeToMessages,
                            &ProductUpdate::LoadVersionContent, &ProductUpdate::ScheduleRest})
        std::ignore = Guarded([&] { (this->*step)(); });
}

void ProductUpdate::FollowEvents() {
    std::ignore = Logic::Subscribe<IGoingToStopEvent>();
    std::ignore = Logic::Subscribe<IProductSettingsChangedEvent>();
    std::ignore = Logic::Subscribe<IScheduledEvent>();
    std::ignore = Logic::Subscribe<::updater::IUpdateProcessEvents>();
    std::ignore = Logic::Subscribe<licensing::agreements::IAcceptanceFactChangedEvent>();
    std::ignore = Logic::Subscribe<ICostAwareNetworkingEvent>();
    if (auto* const network = Find<ICostAwareNetworking>())
        std::ignore = OnPaidStatusChanged(network->GetPaidStatus());
}

void ProductUpdate::ScheduleRest() {
    std::ignore = PushSequentialTask([this] { CompleteStartup(); });
    oemCheck_.Schedule();
}

void ProductUpdate::CompleteStartup() {
    if (afterUpgrade_.ShouldShow()) std::ignore = Guarded([this] { afterUpgrade_.KeepPortalAnswers(); });
    statistics_.CompleteStartup();
    ScheduleUiStatistics();
}

void ProductUpdate::ScheduleUiStatistics() {
    if (content_.IsOemScenario()) {
        TUVA_TRACE(tracer(), 700) << "SetUIStatScheduler: skip for OEM";
        return;
    }
    TUVA_TRACE(tracer(), 700) << "Defer ui stat to schedule";
    schedules_.CreateUiStatistics();
}

// --- Other actions

// The new version doesn't contain the latest bases.
void ProductUpdate::StartUpdater() {
    constexpr std::uint32_t kAfterUpdate = 6;  // schedule type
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

// Offers to send the log if the setup of this version couldn't remove the previous one.
void ProductUpdate::ReportFailedUninstallation() {
    const string16_t log = values_.prevVerUninstLogPath;
    if (!values_.isPrevVerUninstFailed || log.empty()) return;
    if (tuva::filesystem::IsExists(log) == tuva::sOk) {
        std::ignore = Get<IErrorReportStarter>().StartErrorReport({log}, ErrorReportType::Cleanup);
        std::ignore = TUVA_TRY(tracer(), tuva::filesystem::DeleteFile(log));
    }
    values_.prevVerUninstLogPath = {};
}

// A failure must not interrupt the update.
void ProductUpdate::ReportStandstill() {
    std::ignore = Guarded([this] { statistics_.SendCurrentState(); });
}

void ProductUpdate::EnableAp(bool enable) {
    apEnabled_ = enable;
    std::ignore = Get<IUpdatePatchesSwitch>().EnableAp(enable);
}

extern const LogicRegistryRecord kProductUpdate = LogicRegistryRecord::Of<ProductUpdate>();

}  // namespace bl::product_update
