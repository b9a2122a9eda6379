#include "bl/core/package.h"

#include "bl/wifi/insecure_wifi_decision.h"

namespace bl::wifi {

using namespace product_platform;

extern const Package kPackage{
    .records = tuva::kRecords<InsecureWiFiDecision>,
};

}  // namespace bl::wifi
