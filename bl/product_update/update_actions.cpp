// The actions of the update machine. Its rules are in update_machine.cpp.
#include "bl/agreements/agreements_service.h"
#include "bl/features/feature_flags.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/product_states.h"
#include "bl/product_update/product_update.h"
#include "ostrel/services.h"
#include "product_update_logic.h"
#include "switches.h"
#include "tuva/windows/environment.h"
#include "win32_specific.h"

namespace bl::product_update {

using namespace product_platform;
using tuva::result_t;

namespace {

constexpr char kNeedReboot[] = "ProductForceUpdateNeedReboot";

}  // namespace

UpdateMachine::UpdateMachine(ProductUpdate& logic)
    : logic_(logic),
      tracer_(logic.tracer()),
      values_(logic.values_),
      content_(logic.content_),
      schedules_(logic.schedules_),
      conditions_(logic.conditions_),
      statistics_(logic.statistics_),
      setups_(logic.setups_),
      logs_(values_, *logic.context().locator, tracer_),
      sbsSwitch_(tracer_) {}

void UpdateMachine::Push(std::function<void()> post) {
    if (Failed(logic_.PushSequentialTask(post))) post();
}

void UpdateMachine::PostStop() {
    if (auto* const machine = machine_.Find()) machine->Post(GoingToStop());
}

void UpdateMachine::End() {
    sbsSwitch_.Cancel();
    shutdownBlock_.reset();
}

// --- Announcements

void UpdateMachine::ApplyPending() {
    TUVA_TRACE(tracer_, 700) << "Content added/replaced";
    RemoveContent("content replaced");
    setups_.RemoveDistributive();  // the previous version may have left one
    content_.Store(*pending_,
                   IsFeatureFlagEnabled(logic_.Find<IFeatureFlags>(), "dovhux.bl.TfuWithoutReboot", tracer_));
    if (!pending_->IsOem()) {
        WaitForTurn();
        Report(UpdateStep::Announced);
    }
    EndPending();
}

void UpdateMachine::RejectPending() {
    RemoveContent("Content not valid and not same");
    EndPending();
}

void UpdateMachine::EndPending() {
    pending_.reset();
    EndPreparation();
}

// Cancels the preparation of an installation.
void UpdateMachine::EndPreparation() {
    conditions_.UnlockStartInstall();
    sbsSwitch_.Cancel();
}

void UpdateMachine::RemoveContent(std::string_view reason) {
    if (!content_.Exists()) return;
    TUVA_TRACE(tracer_, 700) << "Content removed, reason: " << reason;
    SetNewVersionAvailable(false);
    schedules_.RemoveNotifications();
    // A later start must not process the result of the removed announcement's setup.
    MakeSetupResultLocation(*logic_.context().locator).RemoveRegistryNode();
    content_.Reset();
    setups_.Release();
    setups_.RemoveDistributive();
}

// Updates require an accepted license agreement, except in the OEM scenario, which precedes it.
bool UpdateMachine::IsSwitchedOn() {
    return !logic_.isHeld_ && logic_.GetVersionUpdateEnabled() &&
           (agreements::IsEulaAccepted(*logic_.context().locator) || IsOemScenario() ||
            (pending_ && pending_->IsOem()));
}

// --- Conditions

void UpdateMachine::CheckFreeSpace() {
    conditions_.CheckFreeSpace(
        tuva::GetEnvironmentString(logic_.context().environment.get(), u"%ProductRoot%"), values_.setupSize);
}

void UpdateMachine::CheckMachine() {
    conditions_.CheckBattery();
    CheckFreeSpace();
}

// Checks every condition, so that the set contains all reasons.
bool UpdateMachine::MayDownload() {
    const bool isPaid = conditions_.paidNetwork.IsBlocking(),
               isSilent = conditions_.silentBalloonMode.IsBlocking(),
               isFull = conditions_.freeSpace.IsBlocking();
    return !isPaid && !isSilent && !isFull;
}

bool UpdateMachine::TryLockStartInstall() {
    return conditions_.TryLockStartInstall(logic_.Get<IRebootManager>(),
                                           logic_.Find<installer::IInstallerAvailability>(),
                                           values_.isTfuWithoutReboot);
}

// --- Download and presentation

void UpdateMachine::GiveUpDownload(const PaidNetwork& event) {
    SetPaid(event);
    setups_.Release();
}

// The temporary folder may be cleaned regularly, so wait before the next download. Users can skip the wait.
void UpdateMachine::FetchAgainLater() {
    TUVA_TRACE(tracer_, 300) << "The setup isn't there any more";
    EndPreparation();
    setups_.Release();
    SetNewVersionAvailable(true);
    WaitToReload();
}

void UpdateMachine::ReportFailedDownload(const DownloadFinished& event) {
    constexpr std::uint32_t kNotFound = 2, kNotDownloaded = 4;  // error categories
    logs_.ReportIfDue(logic_.Get<IErrorReportStarter>());
    logs_.Delete();
    statistics_.Send({.step = UpdateStep::Failed,
                      .errorCategory = event.result == kDistributiveNotFound ? kNotFound : kNotDownloaded,
                      .errorCode = event.detail,
                      .applicationIdTo = values_.appIdTo});
    TUVA_TRACE(tracer_, 700) << "Retry count is 0";
}

void UpdateMachine::PutOff() {
    Report(UpdateStep::PutOff);
    setups_.Release();
    WaitToRemind();
}

// --- Installation

void UpdateMachine::StartSilentInstall() {
    sbsSwitch_.Forget();
    values_.isForceUpdateInProgress = u"1";
    BlockShutdown();
    logic_.EnableAp(false);
    Report(UpdateStep::InstallationStarted);
    setups_.Release();
    if (auto* const host = logic_.Find<tuva::IInstallStartNotification>())
        std::ignore = host->OnInstallationStarting();
    setups_.StartInstallation();
}

void UpdateMachine::FinishStage1(const InstallFinished& event) {
    NotifyDriverInstaller();
    AskForReboot();
    SwitchIds(false);
    logs_.Delete();
    detail::FlushRegistry(tracer_);
    ShowResult(event.errorCategory);
    schedules_.Remove(kHangDetection);
}

void UpdateMachine::EndFailedInstall(const InstallFinished& event) {
    NotifyDriverInstaller();
    values_.isForceUpdateInProgress = u"0";
    SwitchSbs(tuva::SideBySide::Off, [event](result_t) { return SbsDisableFinished{event}; });
    logic_.EnableAp(true);
}

// The service stopped before the protection was on again. The installation is retried only after a reboot.
void UpdateMachine::EndFailedInstallOfLastRun(const OnStartup& startup) {
    if (startup.startupFlag) SetNewVersionAvailable(true);
    const std::uint32_t category = values_.lastUpdateErrorCat;
    EndFailedInstall({.wasSilent = true,
                      .errorCategory = category == SetupResult::kSuccess ? SetupResult::kUnknown : category,
                      .retryBySchedule = startup.startupFlag});
}

bool UpdateMachine::MayRetryInstall(const SbsDisableFinished& event) {
    return event.installation.errorCategory != SetupResult::kNeverRetried &&
           (event.installation.retryNotCounted || values_.installRetryCount > 0);
}

void UpdateMachine::PlanRetry(const SbsDisableFinished& event) {
    sbsSwitch_.Forget();
    const std::int32_t left = values_.installRetryCount;
    if (!event.installation.retryNotCounted && left > 0) values_.installRetryCount = left - 1;
    if (event.installation.retryBySchedule) WaitToInstall();
    logs_.Delete();
}

void UpdateMachine::GiveUpInstall(const SbsDisableFinished& event) {
    const std::uint32_t category = event.installation.errorCategory;
    tuva::IServiceLocator& locator = *logic_.context().locator;
    sbsSwitch_.Forget();
    SetNewVersionAvailable(true);
    MakeSetupResultLocation(locator).RemoveRegistryNode();
    MakeProductRegistryLocation(locator).RemoveRegistryNode();
    if (category != SetupResult::kNotInstalled) logs_.ReportIfDue(logic_.Get<IErrorReportStarter>());
    logs_.Delete();
    ShowResult(category);
    schedules_.Remove(kHangDetection);
}

void UpdateMachine::TakePendingResult() {
    logic_.afterUpgrade_.Decide();
    setups_.TakePendingResult();
}

// The second stage runs during the reboot, and may finish after this service has started.
void UpdateMachine::AwaitSecondStage(const OnStartup& startup) {
    AskForReboot();
    if (startup.startupFlag) schedules_.CreateSecondStage();
}

void UpdateMachine::GiveUpSecondStage() {
    TUVA_TRACE(tracer_, 300) << "The reboot has not brought the new version";
    {
        const ProductStateWriterGuard states(logic_.Get<IProductStateWriter>());
        tuva::Check(states->Clear(kNeedReboot));
    }
    values_.lastUpdateErrorCat = SetupResult::kUnknown;
    values_.lastErrorTimeUtc = tuva::DateTime::Now();
    EndFailedInstall({.wasSilent = true});
}

// --- Preparing and completing an installation

void UpdateMachine::BlockShutdown() {
    if (!shutdownBlock_ && Failed(logic_.Get<IShutdownBlocker>().Block(shutdownBlock_, 0)))
        TUVA_TRACE(tracer_, 300) << "Failed to block shutdown";
}

void UpdateMachine::EnableSbs(bool withoutReboot) {
    SwitchSbs(withoutReboot ? tuva::SideBySide::OnWithoutReboot : tuva::SideBySide::On,
              [](result_t result) { return SbsEnableFinished{result}; });
}

// Ends with an event even if the switch is skipped.
template <class MakeEvent>
void UpdateMachine::SwitchSbs(tuva::SideBySide to, MakeEvent makeEvent) {
    auto* const protection = logic_.Find<tuva::ISideBySideProtectionSwitch>();
    const bool isSkipped = IsSbsSwitchSkipped(*logic_.context().locator);
    if (!protection || !values_.isTfuWithoutReboot || isSkipped) {
        TUVA_TRACE(tracer_, 700) << "Skip switching SBS to " << static_cast<std::uint32_t>(to)
                                 << ", no reboot: " << values_.isTfuWithoutReboot.Get()
                                 << ", switch: " << (protection != nullptr) << ", force skip: " << isSkipped;
        return Post(makeEvent(tuva::sOk));
    }
    sbsSwitch_.Start(*protection, to, [logic = logic_.GetWeakSelf(), this, makeEvent](result_t result) {
        if (const auto alive = logic.lock()) Post(makeEvent(result));
    });
}

void UpdateMachine::NotifyDriverInstaller() {
    if (auto* const drivers = logic_.Find<tuva::IDriverInstaller>())
        std::ignore = drivers->NotifySetupEnded();
}

void UpdateMachine::AskForReboot() {
    if (values_.isTfuWithoutReboot) return;
    const ProductStateWriterGuard states(logic_.Get<IProductStateWriter>());
    tuva::Check(states->Set(kNeedReboot, IProductStateWriter::kRaise));
}

// Intrusion detection is off until the new version runs, or its installation has failed.
void UpdateMachine::SwitchIds(bool on) {
    constexpr char kIds[] = "ids";
    auto* const tasks = logic_.context().container->GetTaskManager();
    ost::IdsSettings settings;
    if (!tasks || Failed(tasks->GetProfileInfo(kIds, settings))) return;
    if (on != (settings.enabled != 0)) {
        if (!on) values_.areIdsDisabled = true;  // first, in case the service is killed in between
        settings.enabled = on;
        const result_t stored = TUVA_TRY(
            tracer_, ost_tuva::OstrelErrorToTuvaResult(tasks->SetProfileInfo(kIds, settings, nullptr, 0)));
        if (Failed(stored)) return;
        TUVA_TRACE(tracer_, 700) << (on ? "vxids enabled" : "vxids disabled");
    }
    if (on) values_.areIdsDisabled = false;
}

// --- Notifications and statistics

void UpdateMachine::ShowResult(std::uint32_t category) {
    const UpdateFinished finished{ShownCategory(category)};
    if (finished.errorCategory != category)
        TUVA_TRACE(tracer_, 300) << "Unknown setup::ErrorCategory: " << category;
    TUVA_TRACE(tracer_, 700) << "Show balloon, id: " << kUpdateFinishedNotification
                             << ", err cat: " << finished.errorCategory;
    std::ignore = TUVA_TRY(tracer_, logic_.Get<IBalloonQueue>().Push(kUpdateFinishedNotification,
                                                                     tuva::any_struct_t(finished), 0, {}));
}

void UpdateMachine::SetNewVersionAvailable(bool available) {
    constexpr char kNewVersionAvailable[] = "NewVersionAvailable";
    {
        const ProductStateWriterGuard states(logic_.Get<IProductStateWriter>());
        tuva::Check(available ? states->Set(kNewVersionAvailable, IProductStateWriter::kRaise)
                              : states->Clear(kNewVersionAvailable));
    }
    values_.isNewVersionAvailable = available;
}

void UpdateMachine::Report(UpdateStep step) {
    statistics_.Send({.step = step, .applicationIdTo = values_.appIdTo});
}

void UpdateMachine::TraceState() const {
    const auto trace = [this](const char* label, const auto& value) {
        TUVA_TRACE(tracer_, 700) << label << ": " << value;
    };
    trace("Init state", IsStarted() ? "Initialized" : "NotInitialized");
    trace("Logic state", ProductUpdateStateName(values_.state));
    if (!content_.Exists()) {
        TUVA_TRACE(tracer_, 700) << "No active content";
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

}  // namespace bl::product_update
