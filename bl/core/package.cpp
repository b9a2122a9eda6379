#include "bl/core/package.h"

namespace product_platform {
extern const LogicRegistryRecord kPersistentStorage, kScheduler;
extern const ServiceObject kPersistentStorageUpgrader, kRegistryStorage;
}  // namespace product_platform

namespace bl::core {

using namespace product_platform;

constexpr const LogicRegistryRecord* kLogics[] = {&kPersistentStorage, &kScheduler};
const ServiceObject kObjects[] = {kPersistentStorageUpgrader, kRegistryStorage};
extern const Package kPackage{.logics = kLogics, .objects = kObjects};

}  // namespace bl::core
