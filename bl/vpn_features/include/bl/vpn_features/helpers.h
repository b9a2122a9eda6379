// Small things that logics all over the VPN product need.
#pragma once

#include "tuva/service_locator.h"

namespace tuva {
struct IEnvironment;
}

namespace vesp {

// For a component that takes its tracer from a locator: its messages begin with the name. All other services
// are the parent's.
tuva::InterfacePtr<tuva::IServiceLocator> CreateNamedTracerLocator(tuva::IServiceLocator& parent,
                                                                   std::string_view name);

// `otherwise` for an installation without one.
tuva::string8_t GetZivaId(tuva::IEnvironment* environment, std::string_view otherwise = {});

}  // namespace vesp
