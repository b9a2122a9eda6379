#include "bl/core/package.h"

#include "bl/crypto/crypto_provider.h"

namespace bl::crypto {

using namespace product_platform;
using namespace huxwend_common;

extern const ServiceObject kSystemCertificateStoreList;
const ServiceObject kObjects[] = {
    kSystemCertificateStoreList,
    ServiceObject::MadeBy<&crypto_provider::MakeSafeCryptoAPI>(crypto_provider::kSafeCryptoAPIClass),
    ServiceObject::MadeBy<&crypto_provider::MakeCryptoProviderFactory>(
        crypto_provider::kCryptoProviderFactoryClass),
};

extern const Package kPackage{.objects = kObjects};

}  // namespace bl::crypto
