#include "bl/core/package.h"

namespace bl::ipm {

using namespace product_platform;

extern const LogicRegistryRecord kServiceSettingsPatcher;
constexpr const LogicRegistryRecord* kLogics[] = {&kServiceSettingsPatcher};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::ipm
