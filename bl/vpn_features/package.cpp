#include "bl/core/package.h"

namespace bl::vpn_features {

using namespace product_platform;

extern const LogicRegistryRecord kVpnClientLogic, kAccessPointAuthorizer;
constexpr const LogicRegistryRecord* kLogics[] = {&kVpnClientLogic, &kAccessPointAuthorizer};

extern const ServiceObject kSettingsUpgrader;
const ServiceObject kObjects[] = {kSettingsUpgrader};

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::vpn_features
