#include "bl/core/package.h"

namespace bl::statistics {

using namespace product_platform;

extern const ServiceObject kVespZephAdditionalInfoProvider;
const ServiceObject kObjects[] = {kVespZephAdditionalInfoProvider};
extern const Package kPackage{{}, kObjects};

}  // namespace bl::statistics
