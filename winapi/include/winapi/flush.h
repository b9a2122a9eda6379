#pragma once

#include "winapi/registry.h"

namespace winapi {

LSTATUS RegFlushKey(HKEY key);  // does nothing: changes are written at once

}  // namespace winapi
