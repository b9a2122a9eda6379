// A tracer for one component among many.
#pragma once

#include "tuva/service_locator.h"

namespace vesp {

// For a component that takes its tracer from a locator: its messages begin with the name. All other services
// are the parent's.
tuva::InterfacePtr<tuva::IServiceLocator> CreateNamedTracerLocator(tuva::IServiceLocator& parent,
                                                                   std::string_view name);

}  // namespace vesp
