// What a component library exports to the process that loads it.
#pragma once

#include "tuva/service_locator.h"

#define TUVA_EXPORT extern "C" __attribute__((visibility("default")))

namespace tuva::module {

// "tuvaGetObjectFactory": 0x80000043 and null for a class that the module does not know.
using GetObjectFactory = result_t(IServiceLocator* locator, ClassId classId, IObjectFactory** factory);
// "tuvaCanUnloadModule": 0 when no object of the module is left, else 1.
using CanUnloadModule = result_t();
// "GetTracer": the tracer that the module writes to, or null.
using GetTracer = ITracer*();

}  // namespace tuva::module
