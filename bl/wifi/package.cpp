#include "bl/core/package.h"

#include "bl/wifi/insecure_wifi_decision.h"

namespace bl::wifi {

using namespace product_platform;

extern const LogicRegistryRecord kWlanInfoProvider;
constexpr const LogicRegistryRecord* kLogics[] = {&kWlanInfoProvider};

extern const ServiceObject kWlanApiProfile, kWlanAccessLimitation;
const ServiceObject kObjects[] = {kWlanApiProfile, kWlanAccessLimitation};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<InsecureWiFiDecision>,
};

}  // namespace bl::wifi
