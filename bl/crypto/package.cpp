#include "bl/core/package.h"

#include "bl/crypto/crypto_provider.h"

namespace bl::crypto {
namespace {

using namespace product_platform;
using namespace huxwend_common;

template <auto Make>
ServiceObject::Object Create(tuva::IServiceLocator& locator) {
    return Make(locator);
}

}  // namespace

extern const ServiceObject kSystemCertificateStoreList;
const ServiceObject kObjects[] = {
    kSystemCertificateStoreList,
    {crypto_provider::kSafeCryptoAPIClass, &Create<&crypto_provider::MakeSafeCryptoAPI>},
    {crypto_provider::kCryptoProviderFactoryClass, &Create<&crypto_provider::MakeCryptoProviderFactory>},
};

extern const Package kPackage{.objects = kObjects};

}  // namespace bl::crypto
