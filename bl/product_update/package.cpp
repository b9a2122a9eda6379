#include "bl/core/package.h"

namespace bl::product_update {

using namespace product_platform;

extern const ServiceObject kSetupProcessWrapper, kStartupResourcesExtractor;
const ServiceObject kObjects[] = {kSetupProcessWrapper, kStartupResourcesExtractor};
extern const Package kPackage{.objects = kObjects};

}  // namespace bl::product_update
