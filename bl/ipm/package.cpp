#include "bl/core/package.h"

namespace bl::ipm {

using namespace product_platform;

extern const LogicRecord kServiceSettingsPatcher;
constexpr const LogicRecord* kLogics[] = {&kServiceSettingsPatcher};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::ipm
