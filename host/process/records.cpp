#include "records.h"

#include "bl/agreements/agreement_fact.h"
#include "bl/ipm/ipm_service.h"
#include "bl/portal/messages.h"
#include "bl/product/browser_info.h"
#include "bl/statistics/feature_usage_storage.h"
#include "bl/statistics/reports.h"
#include "bl/statistics/scan_task_statistics.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/vpn_features/product_settings.h"
#include "bl/vpn_features/promotions.h"
#include "bl/vpn_features/uninstall_event.h"
#include "bl/wifi/insecure_wifi_decision.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/service_settings.h"
#include "tuva/host/traffic_dumper.h"
#include "tuva/host/vpn_client_settings.h"
#include "tuva/windows/version_info.h"

namespace host {
namespace {

template <class... Records>
std::vector<const tuva::SerObjDescriptor*> DescriptorsOf() {
    return {&tuva::DescriptorOf<Records>()...};
}

}  // namespace

std::vector<const tuva::SerObjDescriptor*> KnownRecords() {
    using namespace product_platform;
    return DescriptorsOf<tuva::Version, BrowserInfo, FeatureUsageStatisticsActions, FeatureUsageSettingsItem,
                         FeatureUsageStatisticsSettings, FeatureUsageViewStatistics, TaskStatisticsStoreItem,
                         TaskStatisticsStoreItems, vesp::ProductSettings, tuva::UpdaterFacadeSettings,
                         tuva::TrafficDumperSettings, tuva::SystemAuditBaseReport, ipm::AppConfigSettings,
                         bl::agreements::AgreementFact, bl::portal::PortalMessage,
                         bl::portal::NewDeviceMessage, bl::portal::RegisterAccountMessage,
                         bl::statistics::ErrorInfo, bl::statistics::DumpInfo, bl::statistics::UserUrlChange,
                         bl::updater::BasesRebuildStatistics, bl::vpn_features::IpProtectionPromotion,
                         bl::vpn_features::OtherDevicesPromotion, bl::vpn_features::InstallEventBase,
                         bl::vpn_features::UninstallEvent, bl::wifi::InsecureWiFiDecision,
                         tuva::VpnClientSettings>();
}

}  // namespace host
