#include "bl/core/package.h"

#include "bl/network/proxy.h"
#include "bl/network/zeph.h"

namespace bl::network {

using namespace product_platform;

extern const LogicRegistryRecord kCostAwareNetworking, kHostFileController, kNetDetectLogic,
    kNetworkStatusProviderLogic, kProxySettingsProvider, kUserUrlReservationManager, kWebViewProtectionLogic,
    kZephMonitorLogic, kZephNetworkSettingsNotification;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kCostAwareNetworking,        &kHostFileController,    &kNetDetectLogic,
    &kNetworkStatusProviderLogic, &kProxySettingsProvider, &kUserUrlReservationManager,
    &kWebViewProtectionLogic,     &kZephMonitorLogic,      &kZephNetworkSettingsNotification};
extern const ServiceObject kProxySettingsUpgrader;
const ServiceObject kObjects[] = {kProxySettingsUpgrader};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<ProxySettings, ProxyCredentialsPromptRequest, ProxyCredentialsPromptAnswer,
                              AskSwitchedZEPHSegmentRequest, ZephNotificationData, ZephNotificationDataList>,
};

}  // namespace bl::network
