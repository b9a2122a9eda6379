#include "bl/core/package.h"

namespace bl::vpn {

using namespace product_platform;

extern const LogicRecord kInfraRequestErrorPublisher, kVpnClientFacade, kVpnConnection;
constexpr const LogicRecord* kLogics[] = {&kInfraRequestErrorPublisher, &kVpnClientFacade, &kVpnConnection};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::vpn
