#include "bl/core/package.h"

#include "bl/network/proxy.h"

namespace bl::network {

using namespace product_platform;

extern const LogicRegistryRecord kHostFileController, kNetDetectLogic, kNetworkStatusProviderLogic,
    kProxySettingsProvider;
constexpr const LogicRegistryRecord* kLogics[] = {&kHostFileController, &kNetDetectLogic,
                                                  &kNetworkStatusProviderLogic, &kProxySettingsProvider};
extern const ServiceObject kProxySettingsUpgrader;
const ServiceObject kObjects[] = {kProxySettingsUpgrader};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<ProxySettings, ProxyCredentialsPromptRequest, ProxyCredentialsPromptAnswer>,
};

}  // namespace bl::network
