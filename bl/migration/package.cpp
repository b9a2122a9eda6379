#include "bl/core/package.h"

namespace bl::migration {

using namespace product_platform;

extern const LogicRegistryRecord kInitModeResetter;
constexpr const LogicRegistryRecord* kLogics[] = {&kInitModeResetter};

extern const Package kPackage{.logics = kLogics};

}  // namespace bl::migration
