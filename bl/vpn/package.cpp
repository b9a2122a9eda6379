#include "bl/core/package.h"

namespace bl::vpn {

using namespace product_platform;

extern const LogicRegistryRecord kInfraRequestErrorPublisher, kVpnClientFacade, kVpnConnection;
constexpr const LogicRegistryRecord* kLogics[] = {&kInfraRequestErrorPublisher, &kVpnClientFacade,
                                                  &kVpnConnection};
extern const Package kPackage{.logics = kLogics};

}  // namespace bl::vpn
