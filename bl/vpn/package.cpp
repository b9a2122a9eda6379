#include "bl/core/package.h"

namespace bl::vpn {

using namespace product_platform;

extern const LogicRecord kInfraRequestErrorPublisher;
constexpr const LogicRecord* kLogics[] = {&kInfraRequestErrorPublisher};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::vpn
