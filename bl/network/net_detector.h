#pragma once

#include <memory>

#include "bl/network/net_detect.h"
#include "tuva/service_locator.h"
#include "tuva/windows/sync.h"

namespace bl::network {

// Also serves INetDetectNotifier. Its last release ends its thread, and must not come from its callback. A
// caller that waits for a probe holds it too: he is sent home by `terminate`.
tuva::InterfacePtr<INetDetect> CreateNetDetector(tuva::IServiceLocator& locator, tuva::ITracer& tracer,
                                                 std::shared_ptr<const tuva::windows::Event> terminate);

}  // namespace bl::network
