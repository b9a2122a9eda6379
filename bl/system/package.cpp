#include "bl/core/package.h"

namespace bl::system {

using namespace product_platform;

extern const LogicRecord kRebootManager;
constexpr const LogicRecord* kLogics[] = {&kRebootManager};

extern const Package kPackage{kLogics, {}};

}  // namespace bl::system
