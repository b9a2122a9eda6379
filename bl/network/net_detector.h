#pragma once

#include "bl/network/net_detect.h"
#include "tuva/service_locator.h"

namespace bl::network {

// Also serves INetDetectNotifier. Its last release ends its thread, and must not come from its callback.
tuva::InterfacePtr<INetDetect> CreateNetDetector(tuva::IServiceLocator& locator, tuva::ITracer& tracer);

}  // namespace bl::network
