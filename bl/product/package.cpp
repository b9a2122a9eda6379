#include "bl/core/package.h"

namespace bl::product {

using namespace product_platform;

extern const LogicRecord kProductSyncData, kTmEvents;
constexpr const LogicRecord* kLogics[] = {
    &kProductSyncData,
    &kTmEvents,
};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::product
