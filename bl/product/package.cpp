#include "bl/core/package.h"

namespace bl::product {

using namespace product_platform;

extern const LogicRecord kOstRemoteApi, kProductSyncData, kTmEvents;
constexpr const LogicRecord* kLogics[] = {
    &kOstRemoteApi,
    &kProductSyncData,
    &kTmEvents,
};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::product
