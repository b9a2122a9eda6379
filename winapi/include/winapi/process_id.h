// Which process a handle stands for.
#pragma once

#include "winapi/types.h"

namespace winapi {

DWORD GetProcessId(HANDLE process);  // 0 on failure

}  // namespace winapi
