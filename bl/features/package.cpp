#include "bl/core/package.h"

namespace bl::features {

using namespace product_platform;

extern const Package kPackage{};

}  // namespace bl::features
