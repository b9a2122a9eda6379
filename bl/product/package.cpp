#include "bl/core/package.h"

namespace bl::product {

using namespace product_platform;

extern const LogicRecord kProductSyncData;
constexpr const LogicRecord* kLogics[] = {&kProductSyncData};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::product
