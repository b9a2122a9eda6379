// Folders that the shell knows by number.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr int CSIDL_COMMON_PROGRAMS = 0x17;  // the start menu's, for all users
inline constexpr int CSIDL_COMMON_APPDATA = 0x23;
inline constexpr int CSIDL_WINDOWS = 0x24;
inline constexpr int CSIDL_SYSTEM = 0x25;
inline constexpr int CSIDL_PROGRAM_FILES = 0x26;
inline constexpr int CSIDL_SYSTEMX86 = 0x29;
inline constexpr int CSIDL_PROGRAM_FILESX86 = 0x2A;

inline constexpr DWORD SHGFP_TYPE_CURRENT = 0;

// The buffer holds 260 units. These folders are the same for every token.
HRESULT SHGetFolderPathW(HANDLE window, int folder, HANDLE token, DWORD flags, WCHAR* path);

}  // namespace winapi
