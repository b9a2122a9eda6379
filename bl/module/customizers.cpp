#include "customizers.h"

#include "bl/commerce/acquisition_offers.h"
#include "bl/core/product_info.h"
#include "bl/core/reboot_manager.h"
#include "bl/network/cost_aware_networking.h"
#include "bl/notifications/questions.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/task_saving.h"
#include "bl/partner/compatible_products.h"
#include "bl/partner/product_detector.h"
#include "bl/portal/registration.h"
#include "bl/system/connected_standby.h"
#include "bl/system/memory_manager.h"
#include "bl/system/os_upgrade.h"
#include "bl/system/restore_drivers.h"
#include "bl/updater/auto_update.h"
#include "bl/updater/components_updater.h"
#include "bl/vpn_features/promotions.h"
#include "bl/wifi/insecure_wifi_decision.h"

namespace bl::module {
namespace {

using namespace product_platform;
using tuva::ClassId;

template <class Record>
constexpr auto kIdOf = static_cast<std::uint32_t>(Record::kSerId);

// Passes interface I of a logic to `customize` right after the logic's construction.
template <class I, class Customize>
void Set(factory_container& container, ClassId clsid, Customize customize) {
    container.SetCustomizer(
        clsid, [customize](tuva::IObject* logic) { customize(*static_cast<I*>(logic)); }, I::kIid);
}

template <class I>
tuva::InterfacePtr<I> Query(tuva::IObject& logic) {
    tuva::InterfacePtr<I> other;
    if (tuva::Failed(logic.QueryInterface(I::kIid, other.PutVoid())))
        throw tuva::BadQueryInterfaceException(I::kIid);
    return other;
}

}  // namespace

void SetCustomizers(factory_container& container, ILogicContainer& logics) {
    Set<IShouldShowAlert>(container, kShouldShowAlertClass, [&logics](auto& alerts) {
        for (const ClassId clsid : {kBalloonSilentModeClass, kDndModeClass, kGamingModeClass}) {
            tuva::InterfacePtr<IAlertDecider> decider;
            logics.GetRequiredInterface(IAlertDecider::kIid, decider.PutVoid(), clsid);
            std::ignore = alerts.AddDecider(decider.get());
        }
    });
    Set<IAutoUpdateInfo>(container, kAutoUpdateClass,
                         [](auto& update) { std::ignore = update.SetHandlesReducedBases(false); });
    Set<tuva::IObject>(container, kComponentsUpdaterClass, [](tuva::IObject& updater) {
        const auto& product = product_info::GetProductInfo();
        std::ignore = Query<IComponentsUpdaterSetup>(updater)->SetProductComponents(
            {product.updateProductId, product.updateProductCode});
    });
    Set<ICompatibleProductsConfiguration>(
        container, kCompatibleBaseProductControllerClass, [](auto& products) {
            using vx_product::id;
            constexpr std::uint16_t kOldestMajorVersion = 19;
            std::ignore = products.SetSupportedProducts({{id::Hux, ProductId::Hux},
                                                         {id::Hux, ProductId::Velm},
                                                         {id::Velto, ProductId::Vire},
                                                         {id::Marlo, ProductId::MarloPc}});
            std::ignore = products.SetMinimalVersion(kOldestMajorVersion);
        });
    Set<ITolkRegistration>(container, kTolkLogicClass, [](ITolkRegistration& registration) {
        using Id = PortalApplicationId;
        for (const Id product : {Id::Dov, Id::Hux, Id::Velm, Id::Fev, Id::Vire, Id::Norvane4win})
            std::ignore = registration.AddRegistrationProduct(product);
    });
    Set<IMemoryManager>(container, kMemoryManagerClass, [](auto& memory) {
        constexpr std::uint32_t kOneHour = 3'600'000;
        std::ignore = memory.PerformWarmup(false);
        std::ignore = memory.SetPeriodicTrimInterval(kOneHour, /*forceTrim=*/false);
    });
    Set<IBusyUserNotificationsControl>(container, kBusyUserNotificationsClass, [](auto& notifications) {
        constexpr auto kWiFiProtection = kIdOf<wifi::InsecureWiFiDecision>;
        std::ignore = notifications.SetFirstList({kWiFiProtection});
        std::ignore = notifications.SetSecondList(
            {kIdOf<vpn_features::IpProtectionPromotion>, kIdOf<vpn_features::OtherDevicesPromotion>});
        std::ignore = notifications.SetThirdList({kWiFiProtection});
    });
    Set<IPauseTasksInHibernation>(container, kPauseTasksInHibernationClass, [](auto& hibernation) {
        std::ignore = hibernation.SetTasks({{.taskType = "updater", .selectors = kStopRunningTasks}});
    });
    Set<IConnectedStandby>(container, kConnectedStandbyClass, [](auto& standby) {
        constexpr auto kNeverRuns = kStopRunningTasks | kRefuseDemandedStart | kRefuseScheduledStart;
        std::ignore = standby.SetTaskRules({{.taskType = "updater", .selectors = kNeverRuns}});
    });
    Set<IResourceSavingTaskManager>(container, kResourceSavingTaskManagerClass,
                                    [](auto& tasks) { std::ignore = tasks.RegisterTask("updater", 0); });
    Set<ITolkAutomaticRegistrationNotificationsSettings>(
        container, kTolkAutomaticRegistrationNotificationsClass,
        [](auto& toasts) { std::ignore = toasts.SetToastDisplayMode(BalloonDisplayMode::Show); });
    Set<IOsUpgradeSetup>(container, kOsUpgradeClass,
                         [](auto& upgrade) { std::ignore = upgrade.EnableSystemAuditReport(true); });
    Set<IRebootManagerSetup>(container, kRebootManagerClass, [](IRebootManagerSetup& setup) {
        setup.SetServiceRestartMode(ServiceRestartMode::DoNotAsk);
        Query<IRebootManager>(setup)->SetRebootMarkName("VESPInstallRebootPending");
    });
    Set<ICostAwareNetworking>(container, kCostAwareNetworkingClass,
                              [](auto& metered) { std::ignore = metered.SetSuppressedTasks({}); });
    Set<IRestoreDrivers>(container, kRestoreDriversClass, [](auto& restore) {
        tuva::vector_t<DriverEntry> drivers{{.serviceName = u"vxtun", .componentId = u"root\\vxtun"}};
        std::ignore = restore.SetDrivers(drivers);
    });
    Set<IVxProductDetectorSettings>(container, kVxProductDetectorClass,
                                    [](auto& detector) { detector.SetStatisticsEnabled(false); });
    Set<IAcquisitionOfferConfigurator>(container, kAcquisitionOfferProviderClass, [](auto& offers) {
        std::ignore = offers.SetPurchaseLinkParameter(u"%LicBuyLumoLinkSpecified%");
        std::ignore = offers.SetRenewalLinkParameter(u"%LicRenewLumoLinkSpecified%");
    });
}

}  // namespace bl::module
