#include "bl/core/package.h"

namespace bl::features {

using namespace product_platform;

extern const LogicRegistryRecord kFeatureFlags, kProductFeatureProvider;
constexpr const LogicRegistryRecord* kLogics[] = {&kFeatureFlags, &kProductFeatureProvider};
extern const Package kPackage{.logics = kLogics};

}  // namespace bl::features
