// Text resources of image files.
#pragma once

#include "winapi/modules.h"

namespace winapi {

inline constexpr DWORD ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

// Copies the value "text.ID" of the module's file, truncated to the buffer. Returns its length, or 0 on
// failure.
int LoadStringW(HMODULE module, UINT id, WCHAR* buffer, int size);

}  // namespace winapi
