#include "bl/core/package.h"

namespace bl::vpn_features {

using namespace product_platform;

extern const LogicRecord kVpnClientLogic, kAccessPointAuthorizer;
constexpr const LogicRecord* kLogics[] = {&kVpnClientLogic, &kAccessPointAuthorizer};

extern const ServiceObject kSettingsUpgrader;
const ServiceObject kObjects[] = {kSettingsUpgrader};

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::vpn_features
