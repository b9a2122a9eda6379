// Marks the traces of a component with its name.
#pragma once

#include "tuva/service_locator.h"

namespace vesp {

// Returns a locator whose tracer begins each message with `name`. All other services come from the parent.
tuva::InterfacePtr<tuva::IServiceLocator> CreateNamedTracerLocator(tuva::IServiceLocator& parent,
                                                                   std::string_view name);

}  // namespace vesp
