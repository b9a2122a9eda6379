#include "bl/core/package.h"

#include "bl/core/persistent_storage.h"

namespace product_platform {
extern const LogicRecord kPersistentStorage;
extern const ServiceObject kBundleStorage, kFeatureUsageStorage, kPersistentStorageUpgrader, kScanTaskStorage,
    kVpnBundleInfoUpgrader;
}  // namespace product_platform

namespace bl::core {
namespace {

using namespace product_platform;

constexpr const LogicRecord* kLogics[] = {&kPersistentStorage};

const ServiceObject kObjects[] = {
    kBundleStorage,
    kFeatureUsageStorage,
    kPersistentStorageUpgrader,
    kScanTaskStorage,
    kVpnBundleInfoUpgrader,
    {tuva::ClassId{0xAE855A6D},
     [](tuva::IServiceLocator& locator) -> ServiceObject::Object {
         return CreateRegistryPersistentStorage(locator);
     }},
};

}  // namespace

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::core
