// For who can't wait until the system writes by itself.
#pragma once

#include "winapi/registry.h"

namespace winapi {

LSTATUS RegFlushKey(HKEY key);  // the emulated registry has written already

}  // namespace winapi
