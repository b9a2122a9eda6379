#include "bl/core/package.h"

namespace bl::patches {

using namespace product_platform;

extern const LogicRegistryRecord kProductHotfix;
constexpr const LogicRegistryRecord* kLogics[] = {&kProductHotfix};
extern const Package kPackage{.logics = kLogics};

}  // namespace bl::patches
