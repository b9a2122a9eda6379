#include "bl/core/package.h"

#include "bl/portal/messages.h"

namespace bl::portal {

using namespace product_platform;

extern const Package kPackage{
    .records = tuva::kRecords<PortalMessage, NewDeviceMessage, RegisterAccountMessage>,
};

}  // namespace bl::portal
