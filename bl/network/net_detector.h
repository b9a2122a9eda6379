#pragma once

#include <memory>

#include "bl/network/net_detect.h"
#include "tuva/service_locator.h"
#include "tuva/windows/sync.h"

namespace bl::network {

// The detector also implements INetDetectNotifier. Its last release waits for its thread, so it must not come
// from the callback. Callers that wait for a probe hold references; `terminate` ends their wait.
tuva::InterfacePtr<INetDetect> CreateNetDetector(tuva::IServiceLocator& locator, tuva::ITracer& tracer,
                                                 std::shared_ptr<const tuva::windows::Event> terminate);

}  // namespace bl::network
