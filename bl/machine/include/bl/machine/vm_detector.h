// Whether Windows runs inside a virtual machine.
#pragma once

#include "tuva/trace.h"

// Looks anew each time; which kind it found is in the trace. A check that fails is no sign of one.
bool IsVirtualMachine(tuva::ITracer* tracer);
