#include "bl/core/package.h"

namespace product_platform {
extern const ServiceObject kBundleStorage;
}

namespace bl::partner {

using namespace product_platform;

extern const LogicRegistryRecord kCompatibleBaseProductController, kHuxFacadeUiNavigator,
    kHuxVespFacadeConnection, kVpnBundleInfoProvider;
extern const ServiceObject kVpnBundleInfoUpgrader;
constexpr const LogicRegistryRecord* kLogics[] = {&kCompatibleBaseProductController, &kHuxFacadeUiNavigator,
                                                  &kHuxVespFacadeConnection, &kVpnBundleInfoProvider};
const ServiceObject kObjects[] = {kBundleStorage, kVpnBundleInfoUpgrader};
extern const Package kPackage{.logics = kLogics, .objects = kObjects};

}  // namespace bl::partner
