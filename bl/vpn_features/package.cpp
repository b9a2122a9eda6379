#include "bl/core/package.h"

namespace bl::vpn_features {

using namespace product_platform;

extern const ServiceObject kSettingsUpgrader;

const ServiceObject kObjects[] = {kSettingsUpgrader};

extern const Package kPackage{{}, kObjects};

}  // namespace bl::vpn_features
