#include "bl/core/package.h"

namespace bl::patches {

using namespace product_platform;

extern const LogicRegistryRecord kProductHotfix, kMsiApi, kMspWatcher;
constexpr const LogicRegistryRecord* kLogics[] = {&kProductHotfix, &kMsiApi, &kMspWatcher};
extern const Package kPackage{.logics = kLogics};

}  // namespace bl::patches
