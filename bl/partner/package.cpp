#include "bl/core/package.h"

#include "bl/partner/other_product_registration.h"

namespace product_platform {
extern const ServiceObject kBundleStorage;
}

namespace bl::partner {

using namespace product_platform;

extern const LogicRegistryRecord kCompatibleBaseProductController, kHuxFacadeUiNavigator,
    kHuxVespFacadeConnection, kHuxVespFacadeEventsDispatcher, kTolkVespOtherProductRegistration,
    kVpnBundleInfoProvider, kVxProductDetector;
extern const ServiceObject kVpnBundleInfoUpgrader;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kCompatibleBaseProductController,
    &kHuxFacadeUiNavigator,
    &kHuxVespFacadeConnection,
    &kHuxVespFacadeEventsDispatcher,
    &kTolkVespOtherProductRegistration,
    &kVpnBundleInfoProvider,
    &kVxProductDetector,
};
const ServiceObject kObjects[] = {kBundleStorage, kVpnBundleInfoUpgrader};
extern const Package kPackage{
    .logics = kLogics, .objects = kObjects, .records = tuva::kRecords<UsedAutoRegistrationCredentialsList>};

}  // namespace bl::partner
