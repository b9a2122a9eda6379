// The rules of the update machine. Its actions are in update_actions.cpp.
#include "update_machine.h"

#include "bl/agreements/agreements_service.h"
#include "oem_check.h"
#include "product_update_logic.h"

namespace bl::product_update {

using namespace product_platform;
using enum ProductUpdateState;
using tuva::result_t;

namespace {

using States = StateSet<ProductUpdateState>;

constexpr States kIdle = {WaitForNewVersion, Disabled};
constexpr States kOnTheWay = {WaitFirstNtfSchedule,    WaitRemindLaterSchedule, DownloadDistrSilent,
                              WaitReloadDistrSchedule, WaitConflictTasks,       WaitStartInstall,
                              WaitStartDownload,       WaitSbsEnabled};
constexpr States kFailed = {Stage1Failed, Stage1FailedWaitSbs};
constexpr States kInstalling = {WaitSilentInstRes, WaitInteractInstRes, Stage1Finished};

// These states require an announcement.
constexpr States kWaiting =
    kOnTheWay | kFailed | ShowNewVersion | WaitShowNewVersion | CheckNeedStartDownloadImmediately;
// These end as soon as another announcement is pending, even an unusable one.
constexpr States kReplaceable = kOnTheWay | kFailed;
// These end when updates are disabled.
constexpr States kSwitchable = {WaitForNewVersion,   WaitFirstNtfSchedule,    WaitRemindLaterSchedule,
                                DownloadDistrSilent, WaitReloadDistrSchedule, Stage1Failed,
                                WaitStartDownload};

constexpr States kRunning = kIdle | kWaiting | kInstalling;

}  // namespace

// --- Start

void UpdateMachine::Start(const OnStartup& startup) {
    const State state = FindState();
    RemoveStraySchedules(state);
    SetNewVersionAvailable(values_.isNewVersionAvailable);
    // Only `Stage1Finished` keeps intrusion detection off across restarts.
    if (state != Stage1Finished && values_.areIdsDisabled) SwitchIds(true);

    Machine& m = machine_.Build(state, kRunning, tuva::InterfacePtr(tracer_));
    AddRules(m);
    values_.state = m.state();
    // Enqueue these before other threads can post.
    m.Enqueue(startup);
    m.Enqueue(SettingsChanged());
    machine_.Publish();
    m.ProcessQueue();
}

// Drops an announcement that the service was storing or removing when it was killed; if still valid, it will
// arrive again. Also drops one whose version is already running.
ProductUpdateState UpdateMachine::FindState() {
    const State state = values_.state;
    const bool follows = (kWaiting | kInstalling).Contains(state);
    if (content_.IsPartial() || (content_.Exists() && !follows)) content_.Reset();
    return kWaiting.Contains(state) && !content_.Exists() ? WaitForNewVersion : state;
}

void UpdateMachine::RemoveStraySchedules(State state) {
    const auto keep = [&](ScheduleId id, States states) {
        if (!states.Contains(state)) schedules_.Remove(id);
    };
    keep(kFirstNotification, {WaitFirstNtfSchedule, CheckNeedStartDownloadImmediately});
    keep(kReloadDistributive, WaitReloadDistrSchedule);
    keep(kRemindMeLater, WaitRemindLaterSchedule);
    keep(kStartInstall, WaitStartInstall);
    keep(kSecondStage, Stage1Finished);
}

// --- Rules: the first match applies, so their order matters

void UpdateMachine::AddRules(Machine& m) {
    AddAnnouncementRules(m);
    AddWaitingRules(m);
    AddDownloadRules(m);
    AddInstallationRules(m);
    AddGeneralRules(m);
    AddStartRules(m);
    AddConditionRules(m, conditions_);
    AddEntriesAndExits(m);
}

void UpdateMachine::AddAnnouncementRules(Machine& m) {
    using Self = UpdateMachine;
    m.On<VerCheckEvent>(kAnyState, kSameState, Call(&Self::IsDifferent), Call(&Self::KeepPending));
    m.On<VerCheckEvent>(kAnyState, kSameState, Call(&Self::IsTakenBack), [this] { pending_.reset(); });
    m.Then(kReplaceable | WaitForNewVersion, CheckNeedStartDownloadImmediately, Call(&Self::IsUsable),
           Call(&Self::ApplyPending));
    m.Then(CheckNeedStartDownloadImmediately, WaitStartDownload, Call(&Self::IsOemScenario));
    m.Then(CheckNeedStartDownloadImmediately, WaitFirstNtfSchedule, kAlways);
    m.Then(kReplaceable, WaitForNewVersion, Call(&Self::HasPending), Call(&Self::RejectPending));
    m.Then(kWaiting, WaitForNewVersion, [this] { return !content_.Exists(); });
}

void UpdateMachine::AddWaitingRules(Machine& m) {
    using Self = UpdateMachine;
    const auto fired = [](ScheduleId id) {
        return [id](const NtfSchedule& event) { return event.id == id; };
    };
    m.On<NtfSchedule>(WaitFirstNtfSchedule, WaitStartDownload, fired(kFirstNotification));
    m.On<NtfSchedule>(WaitReloadDistrSchedule, WaitStartDownload, fired(kReloadDistributive));
    m.On<NtfSchedule>(WaitRemindLaterSchedule, kSameState, fired(kRemindMeLater),
                      [this] { remindLaterElapsed_ = true; });
    m.On<NtfSchedule>(WaitStartInstall, WaitConflictTasks, fired(kStartInstall));
    m.On<NtfSchedule>(Stage1Finished, Stage1FailedWaitSbs, fired(kSecondStage),
                      [this] { GiveUpSecondStage(); });
    m.On<NtfSchedule>(WaitConflictTasks, kSameState, fired(kSystemState), Call(&Self::CheckMachine));
    m.On<NtfSchedule>(WaitStartDownload, kSameState, fired(kSystemState), Call(&Self::CheckFreeSpace));
    m.On<PaidNetwork>(
        DownloadDistrSilent, WaitStartDownload, [](const PaidNetwork& event) { return event.paid; },
        Call(&Self::GiveUpDownload));
    m.On<PaidNetwork>(kAnyState, kSameState, kAlways, Call(&Self::SetPaid));
    m.Then(WaitRemindLaterSchedule, WaitShowNewVersion,
           [this] { return remindLaterElapsed_ && !conditions_.silentBalloonMode.IsBlocking(); });
    const auto isUserThere = [this] {
        return conditions_.HasActiveUserSessions(logic_.Find<tuva::ISystemInfoProvider>());
    };
    m.Then(
        WaitShowNewVersion, WaitReloadDistrSchedule,
        [=, this] { return isUserThere() && setups_.IsMissing(); }, Call(&Self::FetchAgainLater));
    m.Then(WaitShowNewVersion, ShowNewVersion, isUserThere);
    m.Then(WaitStartDownload, DownloadDistrSilent, Call(&Self::MayDownload),
           [this] { setups_.StartDownload(); });
}

void UpdateMachine::AddDownloadRules(Machine& m) {
    using Self = UpdateMachine;
    const auto isGood = [](const DownloadFinished& event) { return event.result == kDownloaded; };
    m.On<DownloadFinished>(
        DownloadDistrSilent, Stage1Failed,
        [=, this](const DownloadFinished& event) {
            return isGood(event) && (!logic_.newVersionScreenEnabled_ || IsOemScenario());
        },
        [this] {
            SetNewVersionAvailable(true);
            logs_.Delete();
        });
    m.On<DownloadFinished>(DownloadDistrSilent, WaitShowNewVersion, isGood, [this] { logs_.Delete(); });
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
    // The user's button overrides the schedules.
    const auto isFetchedFirst = [](const ProblemListUpdBtn& press) { press.answer->store(tuva::sFalse); };
    const auto fetch = [=, this](const ProblemListUpdBtn& press) {
        isFetchedFirst(press);
        schedules_.RemoveNotifications();
        setups_.Release();
    };
    m.On<ProblemListUpdBtn>({WaitStartDownload, DownloadDistrSilent}, kSameState, kAlways, isFetchedFirst);
    m.On<ProblemListUpdBtn>(WaitReloadDistrSchedule, WaitStartDownload, kAlways, fetch);
    m.On<ProblemListUpdBtn>(
        {WaitRemindLaterSchedule, Stage1Failed}, WaitStartDownload, [this] { return setups_.IsMissing(); },
        fetch);
    m.On<ProblemListUpdBtn>({WaitRemindLaterSchedule, Stage1Failed}, WaitInteractInstRes, kAlways, [this] {
        schedules_.RemoveNotifications();
        setups_.Release();
        Report(UpdateStep::InstallationStarted);
    });
}

void UpdateMachine::AddInstallationRules(Machine& m) {
    using Self = UpdateMachine;
    const auto endedWith = [](result_t result) {
        return [result](const SbsEnableFinished& event) { return event.result == result; };
    };
    m.On<SbsEnableFinished>(WaitSbsEnabled, WaitSilentInstRes, endedWith(tuva::sOk),
                            Call(&Self::StartSilentInstall));
    m.On<SbsEnableFinished>(WaitSbsEnabled, WaitStartInstall, endedWith(tuva::eOperationTimeout), [this] {
        sbsSwitch_.Forget();
        schedules_.CreateStartInstall();
        values_.isTfuWithoutReboot = false;
    });
    m.On<SbsEnableFinished>(WaitSbsEnabled, kSameState, kAlways, [this] {
        sbsSwitch_.Forget();
        logs_.Delete();
        TUVA_TRACE(tracer_, 700) << "Main state machine stop, state: "
                                 << ProductUpdateStateName(WaitSbsEnabled);
    });
    m.On<InstStartSucceeded>(WaitSilentInstRes, kSameState, kAlways, [this](const InstStartSucceeded& event) {
        setups_.WatchInstallation(event.processId);
    });
    m.On<InstStartFailed>(WaitSilentInstRes, kSameState, kAlways, [this](const InstStartFailed& event) {
        TUVA_TRACE(tracer_, 300) << "OnInstallationStartFailed: " << event.result;
        Post(InstallFinished{.wasSilent = true});
    });
    // Ignore results of setups that the user interface started.
    m.On<InstallFinished>(
        WaitSilentInstRes, Stage1Finished,
        [](const InstallFinished& event) {
            return event.wasSilent && event.errorCategory == SetupResult::kSuccess;
        },
        Call(&Self::FinishStage1));
    m.On<InstallFinished>(
        WaitSilentInstRes, Stage1FailedWaitSbs, [](const InstallFinished& event) { return event.wasSilent; },
        Call(&Self::EndFailedInstall));
    m.On<SbsDisableFinished>(Stage1FailedWaitSbs, WaitStartInstall, Call(&Self::MayRetryInstall),
                             Call(&Self::PlanRetry));
    m.On<SbsDisableFinished>(Stage1FailedWaitSbs, Stage1Failed, kAlways, Call(&Self::GiveUpInstall));
    m.On<InstallFinished>(
        WaitInteractInstRes, WaitRemindLaterSchedule,
        [this](const InstallFinished& event) {
            return logic_.newVersionScreenEnabled_ && event.errorCategory == SetupResult::kNotInstalled &&
                   !values_.isUpdateFailed && values_.installRetryCount > 0;
        },
        Call(&Self::PutOff));
    m.On<InstallFinished>(WaitInteractInstRes, Stage1Failed, [](const InstallFinished& event) {
        return event.errorCategory != SetupResult::kSuccess;
    });
}

void UpdateMachine::AddGeneralRules(Machine& m) {
    using Self = UpdateMachine;
    m.Then(kSwitchable, Disabled, Call(&Self::IsSwitchedOff), Call(&Self::ForgetContent));
    m.Then(Disabled, WaitForNewVersion, Call(&Self::IsSwitchedOn), [this] { logic_.LoadVersionContent(); });
    const auto refuse = [](result_t reason) {
        return [reason](const MigrationTryStart& event) { event.answer->store(reason); };
    };
    m.On<MigrationTryStart>(Stage1Finished, kSameState, kAlways, refuse(tuva::eNeedReboot));
    m.On<MigrationTryStart>({WaitSilentInstRes, WaitInteractInstRes}, kSameState, kAlways,
                            refuse(tuva::eProhibited));
    m.Then(
        WaitConflictTasks, WaitReloadDistrSchedule,
        [this] { return setups_.IsMissing() && TryLockStartInstall(); }, Call(&Self::FetchAgainLater));
    m.Then(WaitConflictTasks, WaitSbsEnabled, Call(&Self::TryLockStartInstall), [this] { EnableSbs(false); });
    m.On<GoingToStop>(kAnyState, Stopped, kAlways, [this] {
        setups_.Stop();
        logic_.oemCheck_.Stop();
    });
    m.On<SetupDownloaded>(kAnyState, kSameState, kAlways, [this] { values_.isSetupDownloaded = true; });
    m.On<InstallationLogs>(kAnyState, kSameState, kAlways,
                           [this](const InstallationLogs& event) { logs_.Keep(event.paths); });
    m.On<TracesEnabled>(kAnyState, kSameState, kAlways, Call(&Self::TraceState));
    m.On<OemAnswer>(
        kAnyState, kSameState, [this](const OemAnswer& answer) { return logic_.oemCheck_.IsUsable(answer); },
        [this](const OemAnswer& answer) {
            TUVA_TRACE(tracer_, 700) << "Prepare OEM vercheck info";
            Post(VerCheckEvent{OemCheck::Announce(answer)});
        });
    // Only in these states, because the announcement must stay while the user runs its setup.
    m.On<SettingsChanged>(
        kWaiting, kSameState,
        [this] { return IsOemScenario() && agreements::IsEulaAccepted(*logic_.context().locator); },
        [this] { RemoveContent("Drop OEM content if Eula accepted"); });
    // After the stop, the outcome would be lost, so the next start does this work.
    m.On<Work>(kRunning, kSameState, kAlways, [](const Work& work) { work.run(); });
}

// Resumes where the last run ended.
void UpdateMachine::AddStartRules(Machine& m) {
    using Self = UpdateMachine;
    const auto missing = [this](ScheduleId id) { return [this, id] { return !schedules_.Exists(id); }; };
    const auto afterReboot = [](const OnStartup& event) { return event.startupFlag; };
    m.On<OnStartup>(WaitFirstNtfSchedule, kSameState, missing(kFirstNotification), Call(&Self::WaitForTurn));
    m.On<OnStartup>(WaitRemindLaterSchedule, kSameState, missing(kRemindMeLater), Call(&Self::WaitToRemind));
    m.On<OnStartup>(WaitReloadDistrSchedule, kSameState, missing(kReloadDistributive),
                    Call(&Self::WaitToReload));
    m.On<OnStartup>(WaitStartInstall, kSameState, afterReboot, Call(&Self::WaitToInstall));
    m.On<OnStartup>({DownloadDistrSilent, WaitStartDownload}, WaitForNewVersion, Call(&Self::IsOemScenario),
                    [this] { RemoveContent("Drop OEM content starting from intermediate state"); });
    m.On<OnStartup>({DownloadDistrSilent, WaitStartDownload}, WaitReloadDistrSchedule, kAlways,
                    Call(&Self::WaitToReload));
    m.On<OnStartup>(ShowNewVersion, WaitRemindLaterSchedule, kAlways, Call(&Self::WaitToRemind));
    m.On<OnStartup>(WaitForNewVersion, kSameState, kAlways, [this] {
        logic_.afterUpgrade_.Decide();
        setups_.TakeStoredResult();
    });
    m.On<OnStartup>(
        WaitInteractInstRes, WaitRemindLaterSchedule,
        [this](const OnStartup& event) { return logic_.newVersionScreenEnabled_ && event.startupFlag; },
        [this] {
            TakePendingResult();
            PutOff();
        });
    m.On<OnStartup>(WaitInteractInstRes, kSameState, kAlways, Call(&Self::TakePendingResult));
    m.On<OnStartup>(WaitConflictTasks, WaitStartInstall, kAlways, Call(&Self::WaitToInstall));
    m.On<OnStartup>(
        WaitSbsEnabled, WaitFirstNtfSchedule, [this] { return !values_.isTfuWithoutReboot; },
        [this](const OnStartup& event) { Post(event); });
    m.On<OnStartup>(WaitSbsEnabled, kSameState, kAlways,
                    [this](const OnStartup& event) { EnableSbs(event.startupFlag); });
    m.On<OnStartup>(WaitSilentInstRes, kSameState, afterReboot, [this] {
        SetNewVersionAvailable(true);
        NotifyDriverInstaller();
        if (!setups_.ProcessResult(SetupKind::Silent))
            Post(InstallFinished{.wasSilent = true, .retryBySchedule = true});
    });
    m.On<OnStartup>(WaitSilentInstRes, kSameState, kAlways, [this] {
        BlockShutdown();
        if (setups_.FollowLastRun(SetupKind::Silent) == LastSetup::Vanished)
            Post(InstallFinished{.wasSilent = true});
    });
    m.On<OnStartup>(Stage1Failed, kSameState, afterReboot, [this] { SetNewVersionAvailable(true); });
    m.On<OnStartup>(Stage1FailedWaitSbs, kSameState, kAlways, Call(&Self::EndFailedInstallOfLastRun));
    m.On<OnStartup>(Stage1Finished, kSameState, kAlways, Call(&Self::AwaitSecondStage));
}

void UpdateMachine::AddEntriesAndExits(Machine& m) {
    m.onEntered[ShowNewVersion] = [this] { setups_.ShowVersion(); };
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
    m.onExit[WaitStartDownload] = m.onExit[WaitConflictTasks] = [this] { schedules_.Remove(kSystemState); };
    m.onExit[DownloadDistrSilent] = [this] { setups_.CancelDownload(); };
    m.onExit[Stage1FailedWaitSbs] = [this] {
        if (values_.areIdsDisabled) SwitchIds(true);
    };
    m.onExit[WaitSilentInstRes] = [this] {
        shutdownBlock_.reset();
        conditions_.UnlockStartInstall();
    };
    m.beforeTransition = [this](State from, State to) {
        TUVA_TRACE(tracer_, 700) << "Main state machine transition " << ProductUpdateStateName(from) << " -> "
                                 << ProductUpdateStateName(to);
        logic_.ReportStandstill();
        conditions_.blocking.Clear();
    };
    // The next run resumes from the state before the stop.
    m.afterTransition = [this](State, State to) {
        if (to == Stopped) return;
        values_.state = to;
        TUVA_TRACE(tracer_, 700) << "state set to " << ProductUpdateStateName(to);
    };
}

}  // namespace bl::product_update
