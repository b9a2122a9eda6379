// Stack traces of the calling thread.
#pragma once

#include "winapi/types.h"

namespace winapi {

WORD RtlCaptureStackBackTrace(ULONG skip, ULONG count, void** frames, ULONG* hash);

}  // namespace winapi
