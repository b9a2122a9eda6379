// Functions that a component library exports to the process that loads it.
#pragma once

#include "tuva/service_locator.h"

#define TUVA_EXPORT extern "C" __attribute__((visibility("default")))

namespace tuva::module {

// Exported as "tuvaGetObjectFactory". For an unknown class, returns 0x80000043 and null.
using GetObjectFactory = result_t(IServiceLocator* locator, ClassId classId, IObjectFactory** factory);
// Exported as "tuvaCanUnloadModule". Returns 0 if no objects of the module are left, else 1.
using CanUnloadModule = result_t();
// Exported as "GetTracer". Returns the tracer that the module writes to, or null.
using GetTracer = ITracer*();

}  // namespace tuva::module
