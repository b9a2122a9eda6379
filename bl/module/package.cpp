#include "bl/core/package.h"

namespace bl::module {

using namespace product_platform;

extern const ServiceObject kProductService;
const ServiceObject kObjects[] = {kProductService};
extern const Package kPackage{{}, kObjects};

}  // namespace bl::module
