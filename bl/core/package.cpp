#include "bl/core/package.h"

namespace product_platform {
extern const LogicRecord kPersistentStorage, kScheduler;
extern const ServiceObject kBundleStorage, kFeatureUsageStorage, kPersistentStorageUpgrader, kRegistryStorage,
    kScanTaskStorage, kVpnBundleInfoUpgrader;
}  // namespace product_platform

namespace bl::core {
namespace {

using namespace product_platform;

constexpr const LogicRecord* kLogics[] = {&kPersistentStorage, &kScheduler};

const ServiceObject kObjects[] = {
    kBundleStorage,   kFeatureUsageStorage, kPersistentStorageUpgrader,
    kRegistryStorage, kScanTaskStorage,     kVpnBundleInfoUpgrader,
};

}  // namespace

extern const Package kPackage{kLogics, kObjects};

}  // namespace bl::core
