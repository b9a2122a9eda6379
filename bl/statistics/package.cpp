#include "bl/core/package.h"

namespace product_platform {
extern const ServiceObject kFeatureUsageStorage, kScanTaskStorage;
}

namespace bl::statistics {

using namespace product_platform;

extern const ServiceObject kVespZephAdditionalInfoProvider;
const ServiceObject kObjects[] = {kFeatureUsageStorage, kScanTaskStorage, kVespZephAdditionalInfoProvider};
extern const Package kPackage{{}, kObjects};

}  // namespace bl::statistics
