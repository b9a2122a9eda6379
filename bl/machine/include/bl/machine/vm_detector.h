// Detects whether Windows runs in a virtual machine.
#pragma once

#include "tuva/trace.h"

// Checks again on each call, and traces the kind. Ignores checks that fail.
bool IsVirtualMachine(tuva::ITracer* tracer);
