#include "bl/core/package.h"

#include "bl/security/crypto_provider.h"
#include "registry_monitor_factory.h"

namespace bl::security {
namespace {

using namespace product_platform;
using namespace huxwend_common;

template <auto Make>
ServiceObject::Object Create(tuva::IServiceLocator& locator) {
    return Make(locator);
}

}  // namespace

extern const ServiceObject kAuthorizationEventsRelay, kSystemCertificateStoreList;
const ServiceObject kObjects[] = {
    kAuthorizationEventsRelay,
    kSystemCertificateStoreList,
    ServiceObject::Of<registry_monitor::RegistryMonitorFactory>(),
    {crypto_provider::kSafeCryptoAPIClass, &Create<&crypto_provider::MakeSafeCryptoAPI>},
    {crypto_provider::kCryptoProviderFactoryClass, &Create<&crypto_provider::MakeCryptoProviderFactory>},
};

extern const Package kPackage{{}, kObjects};

}  // namespace bl::security
