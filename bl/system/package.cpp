#include "bl/core/package.h"

namespace bl::system {

using namespace product_platform;

extern const LogicRegistryRecord kRebootManager;
constexpr const LogicRegistryRecord* kLogics[] = {&kRebootManager};

extern const Package kPackage{.logics = kLogics};

}  // namespace bl::system
