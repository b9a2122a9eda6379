#include "bl/core/package.h"

namespace bl::security {

using namespace product_platform;

extern const ServiceObject kAuthorizationEventsRelay;
const ServiceObject kObjects[] = {kAuthorizationEventsRelay};
extern const Package kPackage{.objects = kObjects};

}  // namespace bl::security
