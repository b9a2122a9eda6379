/*
 * Gathers the addresses of three logic registry records, declared here and defined elsewhere, and
 * the record types of three response caches into kPackage, which other files can link to.
 */
#include "bl/core/package.h"

#include "records.h"

namespace bl::commerce {

using namespace product_platform;

extern const LogicRegistryRecord kAcquisitionOfferProvider, kProductCatalogProvider, kQrCodeRequester;
constexpr const LogicRegistryRecord* kLogics[] = {&kAcquisitionOfferProvider, &kProductCatalogProvider,
                                                  &kQrCodeRequester};

extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<catalog::ResponseCache, purchase::ResponseCache, renewal::ResponseCache>,
};

}  // namespace bl::commerce
