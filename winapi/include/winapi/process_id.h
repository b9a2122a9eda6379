// Maps process handles to process IDs.
#pragma once

#include "winapi/types.h"

namespace winapi {

DWORD GetProcessId(HANDLE process);  // 0 on failure

}  // namespace winapi
