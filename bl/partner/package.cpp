#include "bl/core/package.h"

namespace bl::partner {

using namespace product_platform;

extern const LogicRecord kVpnBundleInfoProvider;
constexpr const LogicRecord* kLogics[] = {&kVpnBundleInfoProvider};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::partner
