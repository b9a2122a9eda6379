// Follows a new version of the product from its announcement on.
//
// Two machines do so. The first one waits until the product has started and a user interface is there, on the
// threads that tell it; then it builds the second one, which goes on where the last run ended, on the logic's
// pipeline. All that happens outside becomes an event of theirs.
#include "bl/product_update/product_update.h"

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_info.h"
#include "bl/core/state_machine.h"
#include "bl/features/feature_flags.h"
#include "bl/ipm/ipm_service.h"
#include "bl/network/cost_aware_events.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/product/tm_events.h"
#include "bl/product/ui_load_control.h"
#include "bl/product_update/error_report.h"
#include "bl/product_update/version_update_switch.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_controller.h"
#include "bl/vpn/connection_actions.h"
#include "campaigns.h"
#include "event_wait.h"
#include "preconditions.h"
#include "switches.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/windows_error.h"
#include "update_schedules.h"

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
          Requires<IBl, IScheduler, ::ipm::IIpmService, IBalloonSilentMode, IProductStateWriter,
                   IUpdatePatchesSwitch, IErrorReportStarter>,
          MayUse<IFeatureFlags, ICostAwareNetworking, IUpdatableSettingsFilter>,
          Publishes<IVersionUpdateSwitch, IProductUpdate, Subscribers>,
          CreatedBy<IProductReadyEvent, IShouldShowNotificationsEvent, IGuiReadyEvent, IStartupDelayedEvent,
                    ITaskStartingEvent, ITaskStartDecidedEvent, ITaskFinishedOrBasesUpdatedEvent,
                    ITracesEnabledEvent, IComponentFilterEvent>,
          Listens<::ipm::IContentUpdatesEvents, vesp::IActionDecidersOnVpnConnectionEvents, IGoingToStopEvent,
                  IProductSettingsChangedEvent, IScheduledEvent, ::updater::IUpdateProcessEvents,
                  licensing::agreements::IAcceptanceFactChangedEvent, ICostAwareNetworkingEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xD5976219};
    static constexpr char kName[] = "ProductUpdate";

    explicit ProductUpdate(Context context) : Logic(std::move(context)) { tuva::Check(stop_.Create(false)); }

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
                apEnabled_ = false;
                std::ignore = Get<IUpdatePatchesSwitch>().EnableAp(false);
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
        auto& m = main_.Build(state, kIdle | kWaiting | kInstalling, tuva::InterfacePtr(tracer()));

        m.On<VerCheckEvent>(kAnyState, kSameState, Call(&Self::IsDifferent), Call(&Self::KeepPending));
        m.Then(kReplaceable | WaitForNewVersion, CheckNeedStartDownloadImmediately, Call(&Self::IsUsable),
               Call(&Self::ApplyPending));
        m.Then(CheckNeedStartDownloadImmediately, WaitStartDownload, Call(&Self::IsOemScenario));
        m.Then(CheckNeedStartDownloadImmediately, WaitFirstNtfSchedule, kAlways);
        m.Then(kReplaceable, WaitForNewVersion, Call(&Self::HasPending), Call(&Self::RejectPending));
        m.On<NtfSchedule>(WaitFirstNtfSchedule, WaitStartDownload, fired(kFirstNotification));
        m.On<NtfSchedule>(WaitReloadDistrSchedule, WaitStartDownload, fired(kReloadDistributive));
        m.On<NtfSchedule>(WaitStartDownload, kSameState, fired(kSystemState), Call(&Self::CheckFreeSpace));
        m.On<PaidNetwork>(kAnyState, kSameState, kAlways, Call(&Self::SetPaid));
        m.On<SilentBalloonMode>(kAnyState, kSameState, kAlways, Call(&Self::SetSilent));
        m.Then(kSwitchable, Disabled, Call(&Self::IsSwitchedOff), Call(&Self::ForgetContent));
        m.Then(Disabled, WaitForNewVersion, Call(&Self::IsSwitchedOn), Call(&Self::LoadVersionContent));
        m.On<MigrationTryStart>(kAnyState, kSameState, kAlways, Call(&Self::AllowMigration));
        m.On<GoingToStop>(kAnyState, Stopped);
        m.On<InstallAllowed>(kAnyState, kSameState, kAlways, Call(&Self::SetInstallAllowed));
        m.On<TracesEnabled>(kAnyState, kSameState, kAlways, Call(&Self::TraceState));
        m.On<OnStartup>(WaitFirstNtfSchedule, kSameState, missing(kFirstNotification),
                        Call(&Self::WaitForTurn));
        m.On<OnStartup>(WaitReloadDistrSchedule, kSameState, missing(kReloadDistributive),
                        Call(&Self::WaitToReload));
        m.On<OnStartup>(WaitStartDownload, WaitReloadDistrSchedule, kAlways, Call(&Self::WaitToReload));

        m.onEntered[WaitStartDownload] = [this] {
            CheckFreeSpace();
            schedules_.CreateSystemState();
        };
        m.onExit[WaitStartDownload] = [this] { schedules_.Remove(kSystemState); };
        m.beforeTransition = [this](ProductUpdateState from, ProductUpdateState to) {
            TUVA_TRACE(tracer(), 700) << "Main state machine transition " << ProductUpdateStateName(from)
                                      << " -> " << ProductUpdateStateName(to);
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

    // A new version needs the licence agreement, unless it is there to be agreed to.
    bool IsSwitchedOn() {
        return GetVersionUpdateEnabled() && (agreements::IsEulaAccepted(*context().locator) ||
                                             IsOemScenario() || (pending_ && pending_->IsOem()));
    }
    bool IsSwitchedOff() { return !IsSwitchedOn(); }

    // --- Waiting

    void WaitForTurn() { schedules_.CreateFirstNotification(values_.loadBalance, values_.firstStartupTime); }
    void WaitToReload() { schedules_.CreateReloadDistributive(); }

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
        if (!pending_->IsOem()) WaitForTurn();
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
    }

    void RemoveContent(std::string_view reason) {
        if (!content_.Exists()) return;
        TUVA_TRACE(tracer(), 700) << "Content removed, reason: " << reason;
        SetNewVersionAvailable(false);
        schedules_.RemoveNotifications();
        content_.Reset();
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
    std::atomic<bool> apEnabled_ = true;
    tuva::windows::Event stop_;

    // Of the first machine.
    std::optional<OnStartup> startup_;
    bool guiReadySeen_ = false;
    // Of the second one: an announcement that waits for a state in which it can be taken.
    std::optional<VersionContent> pending_;

    LateMachine<InitState> init_;
    LateMachine<ProductUpdateState> main_;
};

}  // namespace

extern const LogicRegistryRecord kProductUpdate = LogicRegistryRecord::Of<ProductUpdate>();

}  // namespace bl::product_update
