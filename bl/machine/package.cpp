#include "bl/core/package.h"

#include "registry_monitor_factory.h"

namespace bl::machine {

using namespace product_platform;

const ServiceObject kObjects[] = {ServiceObject::Of<registry_monitor::RegistryMonitorFactory>()};
extern const Package kPackage{.objects = kObjects};

}  // namespace bl::machine
