#include "bl/core/package.h"

namespace bl::migration {

using namespace product_platform;

extern const LogicRecord kInitModeResetter;
constexpr const LogicRecord* kLogics[] = {&kInitModeResetter};

extern const Package kPackage{kLogics, {}};

}  // namespace bl::migration
