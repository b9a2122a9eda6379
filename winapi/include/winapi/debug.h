// Looking into the own process.
#pragma once

#include "winapi/types.h"

namespace winapi {

WORD RtlCaptureStackBackTrace(ULONG skip, ULONG count, void** frames, ULONG* hash);

}  // namespace winapi
