// Texts in the files of programs.
#pragma once

#include "winapi/modules.h"

namespace winapi {

inline constexpr DWORD ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

// The value "text.ID" of the file that the module was loaded from, cut to the buffer. Answers its length, or
// 0.
int LoadStringW(HMODULE module, UINT id, WCHAR* buffer, int size);

}  // namespace winapi
