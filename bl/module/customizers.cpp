#include "customizers.h"

#include "bl/notifications/questions.h"
#include "bl/notifications/quiet_modes.h"
#include "bl/notifications/task_saving.h"
#include "bl/product/product_detector.h"
#include "bl/system/reboot_manager.h"
#include "bl/vpn_features/promotions.h"
#include "bl/wifi/insecure_wifi_decision.h"

namespace bl::module {
namespace {

using namespace product_platform;
using tuva::ClassId;

template <class Record>
constexpr auto kIdOf = static_cast<std::uint32_t>(Record::kSerId);

// Hands interface I of the logic to `customize`, right after the logic's construction.
template <class I, class Customize>
void Set(factory_container& container, std::uint32_t clsid, Customize customize) {
    container.SetCustomizer(
        ClassId{clsid}, [customize](tuva::IObject* logic) { customize(*static_cast<I*>(logic)); }, I::kIid);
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
    Set<IShouldShowAlert>(container, 0x5D673CCD, [&logics](auto& alerts) {
        constexpr ClassId kBalloonSilentMode{0x3F5FA45A}, kDndMode{0xE99CF483}, kGamingMode{0xF5876B53};
        for (const ClassId clsid : {kBalloonSilentMode, kDndMode, kGamingMode}) {
            tuva::InterfacePtr<IAlertDecider> decider;
            logics.GetRequiredInterface(IAlertDecider::kIid, decider.PutVoid(), clsid);
            std::ignore = alerts.AddDecider(decider.get());
        }
    });
    Set<IBusyUserNotificationsControl>(container, 0xAB32B292, [](auto& notifications) {
        constexpr auto kWiFiProtection = kIdOf<wifi::InsecureWiFiDecision>;
        std::ignore = notifications.SetFirstList({kWiFiProtection});
        std::ignore = notifications.SetSecondList(
            {kIdOf<vpn_features::IpProtectionPromotion>, kIdOf<vpn_features::OtherDevicesPromotion>});
        std::ignore = notifications.SetThirdList({kWiFiProtection});
    });
    Set<IPauseTasksInHibernation>(container, 0xAB59ADD3, [](auto& hibernation) {
        std::ignore = hibernation.SetTasks({{"updater", 3, kStopRunningTasks}});
    });
    Set<IResourceSavingTaskManager>(container, 0xC8318128,
                                    [](auto& tasks) { std::ignore = tasks.RegisterTask("updater", 0); });
    Set<IVxProductDetectorSettings>(container, 0x5F06ED24,
                                    [](auto& detector) { detector.SetStatisticsEnabled(false); });
    Set<IRebootManagerSetup>(container, 0xA128D98C, [](IRebootManagerSetup& setup) {
        setup.SetServiceRestartMode(ServiceRestartMode::DoNotAsk);
        Query<IRebootManager>(setup)->SetRebootMarkName("VESPInstallRebootPending");
    });
}

}  // namespace bl::module
