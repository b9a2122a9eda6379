// State machine for an update, from the announcement of a new version to the result of its setup. The next
// run of the product resumes where this one ends.
#pragma once

#include "install_logs.h"
#include "late_machine.h"
#include "preconditions.h"
#include "sbs_switch.h"
#include "setups.h"
#include "update_events.h"
#include "update_statistics.h"

namespace bl::product_update {

class ProductUpdate;

// Adds rules that record conditions in every state. Add them after all others.
template <class State>
void AddConditionRules(product_platform::StateMachine<State>& m, Preconditions& conditions) {
    using namespace product_platform;
    m.template On<SilentBalloonMode>(kAnyState, kSameState, kAlways, [&](const SilentBalloonMode& event) {
        conditions.silentBalloonMode.Set(event.silent);
    });
    m.template On<InstallAllowed>(kAnyState, kSameState, kAlways, [&](const InstallAllowed& event) {
        conditions.startBlockedByExternalLogic.Set(!event.allowed);
    });
    m.template On<MigrationTryStart>(kAnyState, kSameState, kAlways, [&](const MigrationTryStart& event) {
        event.answer->store(tuva::sOk);
        conditions.migrationRunning.Set(true);
    });
}

class UpdateMachine {
public:
    explicit UpdateMachine(ProductUpdate& logic);

    void Start(const OnStartup& startup);
    bool IsStarted() const { return machine_.Find() != nullptr; }

    // Can be called on any thread. Drops events before `Start`, and passes later ones to the logic's
    // pipeline.
    template <class Event>
    void Post(Event event) {
        TUVA_TRACE(tracer_, 700) << "Enqueue event: " << product_platform::TypeName<Event>();
        if (auto* const machine = machine_.Find())
            Push([machine, event = std::move(event)]() mutable { machine->Post(std::move(event)); });
    }
    // Doesn't wait for the pipeline, which may be busy.
    void PostStop();
    // Call this after the last event.
    void End();

    void TraceState() const;

private:
    using State = ProductUpdateState;
    using Machine = product_platform::StateMachine<State>;

    void Push(std::function<void()> post);
    template <class Member>
    auto Call(Member member) {
        return std::bind_front(member, this);
    }

    State FindState();
    void RemoveStraySchedules(State state);

    // --- Rules (update_machine.cpp)
    void AddRules(Machine& m);
    void AddAnnouncementRules(Machine& m);
    void AddWaitingRules(Machine& m);
    void AddDownloadRules(Machine& m);
    void AddInstallationRules(Machine& m);
    void AddGeneralRules(Machine& m);
    void AddStartRules(Machine& m);
    void AddEntriesAndExits(Machine& m);

    // --- Guards and actions (update_actions.cpp)
    bool IsDifferent(const VerCheckEvent& event) { return content_.IsDifferent(event.content); }
    void KeepPending(const VerCheckEvent& event) { pending_ = event.content; }
    // Called if `IsDifferent` returned false. Returns whether the source has withdrawn the pending
    // announcement, or repeated the stored one.
    bool IsTakenBack(const VerCheckEvent& event) {
        return pending_ && pending_->source == event.content.source;
    }
    bool HasPending() { return pending_.has_value(); }
    bool IsUsable() { return pending_ && content_.IsApplicable(*pending_); }
    bool IsOemScenario() { return content_.IsOemScenario(); }
    void ApplyPending();
    void RejectPending();
    void EndPending();
    void RemoveContent(std::string_view reason);
    void ForgetContent() { RemoveContent("Update notifications disabled"); }
    void EndPreparation();

    bool IsSwitchedOn();
    bool IsSwitchedOff() { return !IsSwitchedOn(); }

    void SetPaid(const PaidNetwork& event) { conditions_.paidNetwork.Set(event.paid); }
    void CheckFreeSpace();
    void CheckMachine();
    bool MayDownload();
    bool TryLockStartInstall();

    void WaitForTurn() { schedules_.CreateFirstNotification(values_.loadBalance, values_.firstStartupTime); }
    void WaitToReload() { schedules_.CreateReloadDistributive(); }
    void WaitToRemind() { schedules_.CreateRemindMeLater(values_.remindInDays); }
    void WaitToInstall() { schedules_.CreateStartInstall(); }
    void PutOff();

    void GiveUpDownload(const PaidNetwork& event);
    void FetchAgainLater();
    void ReportFailedDownload(const DownloadFinished& event);

    void StartSilentInstall();
    void FinishStage1(const InstallFinished& event);
    void EndFailedInstall(const InstallFinished& event);
    void EndFailedInstallOfLastRun(const OnStartup& startup);
    bool MayRetryInstall(const SbsDisableFinished& event);
    void PlanRetry(const SbsDisableFinished& event);
    void GiveUpInstall(const SbsDisableFinished& event);

    void TakePendingResult();
    void AwaitSecondStage(const OnStartup& startup);
    void GiveUpSecondStage();

    void BlockShutdown();
    void EnableSbs(bool withoutReboot);
    template <class MakeEvent>
    void SwitchSbs(tuva::SideBySide to, MakeEvent makeEvent);
    void NotifyDriverInstaller();
    void AskForReboot();
    void SwitchIds(bool on);
    void ShowResult(std::uint32_t category);
    void SetNewVersionAvailable(bool available);
    void Report(UpdateStep step);

    ProductUpdate& logic_;
    tuva::ITracer* const tracer_;
    UpdateValues& values_;
    StoredContent& content_;
    UpdateSchedules& schedules_;
    Preconditions& conditions_;
    UpdateStatistics& statistics_;
    Setups& setups_;

    // An announcement that is neither accepted nor rejected yet.
    std::optional<VersionContent> pending_;
    bool remindLaterElapsed_ = false;
    int downloadRetriesLeft_ = 2;  // in this run
    InstallLogs logs_;
    SbsSwitch sbsSwitch_;
    tuva::InterfacePtr<tuva::IObject> shutdownBlock_;

    LateMachine<State> machine_;
};

}  // namespace bl::product_update
