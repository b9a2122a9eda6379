// Controls the update to a new version from its announcement on.
//
// Two state machines process events. The initialization machine runs on the calling threads. When the product
// has started and a user interface is ready, it starts the update machine, which normally runs on the logic's
// pipeline.
#pragma once

#include "after_upgrade.h"
#include "bl/agreements/acceptance_events.h"
#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_timer.h"
#include "bl/core/tm_events.h"
#include "bl/features/feature_flags.h"
#include "bl/ipm/ipm_service.h"
#include "bl/network/cost_aware_events.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/task_saving.h"
#include "bl/product/ui_load_control.h"
#include "bl/product_update/error_report.h"
#include "bl/product_update/product_update.h"
#include "bl/product_update/version_update_switch.h"
#include "bl/updater/update_categories.h"
#include "bl/updater/update_controller.h"
#include "bl/vpn/connection_actions.h"
#include "campaigns.h"
#include "co_install.h"
#include "oem_check.h"
#include "tuva/host/driver_installer.h"
#include "update_machine.h"

namespace bl::product_update {

using namespace product_platform;

class ProductUpdate final
    : public Logic<
          ProductUpdate, WithPipeline,
          Requires<IBl, IScheduler, ::ipm::IIpmService, IBalloonQueue, IBalloonSilentMode,
                   IProductStateWriter, IUpdatePatchesSwitch, IUpdateController, IRebootManager,
                   IShutdownBlocker, IErrorReportStarter, statistics::IErrorInfoStatisticsSender>,
          MayUse<IFeatureFlags, ICostAwareNetworking, IUpdatableSettingsFilter>,
          Uses<tuva::ITimer, tuva::ISystemInfoProvider, tuva::IDriverInstaller,
               installer::IInstallerAvailability, tuva::ISideBySideProtectionSwitch,
               tuva::IInstallStartNotification, tuva::IUpgradeNotification, tuva::ITarqPromoTrigger,
               IUiStatisticsSender>,
          Publishes<IVersionUpdateSwitch, IVersionUpdateHold, IProductUpdate,
                    tuva::EventSource<tuva::ISubscriptionTo<IProductUpdateEvents>>>,
          CreatedBy<IProductReadyEvent, IShouldShowNotificationsEvent, IGuiReadyEvent, IStartupDelayedEvent,
                    ITaskStartingEvent, ITaskStartDecidedEvent, ITaskFinishedOrBasesUpdatedEvent,
                    ITracesEnabledEvent, IComponentFilterEvent, IPostInstallEvent, ICustomizeSettingsEvent>,
          Listens<::ipm::IContentUpdatesEvents, vesp::IActionDecidersOnVpnConnectionEvents, IGoingToStopEvent,
                  IProductSettingsChangedEvent, IScheduledEvent, ::updater::IUpdateProcessEvents,
                  licensing::agreements::IAcceptanceFactChangedEvent, ICostAwareNetworkingEvent>> {
public:
    using result_t = tuva::result_t;
    static constexpr tuva::ClassId kClassId{0xD5976219};
    static constexpr char kName[] = "ProductUpdate";

    explicit ProductUpdate(Context context);
    void Shutdown() override;

    // --- The user interface
    result_t OnUiButton(UiButton button) override;
    result_t GetSetupCommandLine(SetupStart start, tuva::string16_t& path,
                                 tuva::string16_t& arguments) override;
    result_t OnSetupStarted(std::uint32_t processId) override;
    result_t Reserved() override { return tuva::eNotImplemented; }
    result_t IsNewVersionAvailable(bool& available) override;
    result_t ClearGuiFlag() override { return newVersionScreenEnabled_ = false, tuva::sOk; }
    result_t GetLastUpdateResult(std::uint32_t& errorCategory, tuva::DateTime& time) override;
    result_t ShouldNotifyPrevVersionUninstallFailed() override;
    result_t CanStartMigration() override;
    result_t Subscribe(IProductUpdateEvents* sink) override;

    // --- The user interface after an upgrade
    result_t ShouldShowUpgradeSuccess(bool& show) override;
    result_t GetUpgradeSuccessKind(std::uint32_t& kind) override;
    result_t ResetUpgradeSuccess() override;
    result_t GetAgreementIdsToShow(Texts& ids) override;
    result_t GetAgreementIdsToRead(Texts& ids) override;
    result_t AreAgreementsChanged(bool& changed) override;
    result_t GetWhatsNewPages(tuva::vector_t<std::uint32_t>& pages) override;
    result_t ShouldShowWhatsNew(bool& show) override;
    result_t GetProductType(tuva::string16_t& type) override;
    result_t GetUpgradedFromVersionText(tuva::string16_t& version) override;
    result_t GetPromoFlags(std::uint32_t& flags) override;
    result_t SetTarqCoInstall(std::uint32_t flags) override;

    // --- Enabling updates
    result_t SetVersionUpdateEnabled(bool enabled) override;
    bool GetVersionUpdateEnabled() override;
    void HoldVersionUpdates(bool hold) override;

    // --- Product lifecycle
    result_t OnProductReady() override;
    result_t OnStartupDelayed() override;
    result_t OnGuiReady(std::uint32_t) override { return PostInit(GuiReady()); }
    result_t OnTracesEnabled() override;
    result_t OnGoingToStop() override;

    // --- Conditions for an update
    result_t OnShouldShowNotifications(bool) override { return PostInit(SilentBalloonMode{false}); }
    result_t OnVpnDisconnectedChanged(bool disconnected) override;
    result_t OnPaidStatusChanged(PaidStatus status) override;
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable&) override;
    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override;
    result_t OnScheduledEvent(std::uint32_t id) override;

    // --- Tasks and component updates that must not run during an installation
    result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo*) override;
    result_t OnTaskStartDecided(const ost::cProfileBase& task, const ost::cTaskStartInfo*,
                                result_t decision) override;
    result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) override;
    bool IsComponentAllowed(std::u16string_view name) override;

    // --- After an installation
    result_t OnPostInstall(InstallReason reason) override;
    result_t OnCustomizeSettings(std::string_view, ost::Serializable& settings, std::int32_t,
                                 ost::CustomizeReason, void*) override;

    // --- Announcements
    result_t OnContentUpdated(tuva::SerId, ::ipm::IContentArray* contents) override;
    result_t OnUpdateStarted() override { return tuva::sOk; }
    result_t OnComponentsUpdating(const ::updater::ComponentUpdate& update) override;
    result_t OnUpdateFinished(bool) override;

private:
    friend class UpdateMachine;

    enum class InitState : std::uint32_t { NotInitialized, Initializing, Initialized };
    static std::string_view GetName(InitState state);

    // Drops events until the machine exists.
    template <class Event>
    result_t PostInit(Event event) {
        return Guarded([&] {
            if (auto* const init = init_.Find()) init->Post(std::move(event));
        });
    }
    template <class Event>
    result_t Post(Event event) {
        return Guarded([&] { machine_.Post(std::move(event)); });
    }

    void OnVpnEnded();
    void BuildInitMachine();
    void Initialize();
    void FollowEvents();
    void ScheduleRest();
    void CompleteStartup();
    void ScheduleUiStatistics();
    void ReportFailedUninstallation();
    void ReportStandstill();
    void EnableAp(bool enable);
    void StartUpdater();

    void LoadVersionContent();
    void SubscribeToMessages();
    void SearchCampaigns();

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
    std::atomic<bool> apEnabled_ = true;
    std::atomic<bool> newVersionScreenEnabled_ = true;
    std::atomic<bool> isHeld_ = false;
    tuva::windows::Event stop_;
    Setups setups_{{.machine = machine_,
                    .values = values_,
                    .content = content_,
                    .statistics = statistics_,
                    .locator = *context().locator,
                    .tracer = tracer(),
                    .stop = stop_,
                    .runTask = [this](std::function<void()> task) { PushTask(std::move(task)); },
                    .life = GetWeakSelf()}};
    UpdateMachine machine_{*this};

    // The initialization machine.
    std::atomic<std::optional<OnStartup>> startup_;
    std::atomic<bool> guiReadySeen_ = false;
    LateMachine<InitState> init_;

    std::atomic<bool> vpnIsOff_ = true;
    LogicTimer vpnEnd_{Get<tuva::ITimer>(), GetWeakSelf(), [this] { OnVpnEnded(); }};
};

}  // namespace bl::product_update
