/*
 * Lists the module's logics, service objects and record types in one Package object, through which
 * they can be found together.
 */
#include "bl/core/package.h"

#include "bl/wifi/insecure_wifi_decision.h"
#include "bl/wifi/protection_balloons.h"

namespace bl::wifi {

using namespace product_platform;

// Each logic is defined in its own source file. A new one needs both a declaration here and an
// entry in kLogics.
extern const LogicRegistryRecord kWiFiNetworkSettingsManager, kWiFiProtectionController, kWiFiProtectionState,
    kWlanInfoProvider;
constexpr const LogicRegistryRecord* kLogics[] = {&kWiFiNetworkSettingsManager, &kWiFiProtectionController,
                                                  &kWiFiProtectionState, &kWlanInfoProvider};

extern const ServiceObject kWlanApiProfile, kWlanAccessLimitation;
const ServiceObject kObjects[] = {kWlanApiProfile, kWlanAccessLimitation};

// A const object has internal linkage by default, so `extern` is needed to make it visible to
// other source files.
extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<InsecureWiFiDecision, InsecureNetworkParams, VpnOnInsecureWiFiParams,
                              VpnOnUserDefinedWiFiParams, ImpossibleVpnConnectionParams>,
};

}  // namespace bl::wifi
