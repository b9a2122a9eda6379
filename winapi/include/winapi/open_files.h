// Paths, owners and access lists of open files and registry keys.
#pragma once

#include "winapi/types.h"

namespace winapi {

// Copies the path as "\\?\C:\...", with links resolved and names spelled as on the disk. Returns the length,
// or the needed size if the buffer is too small.
DWORD GetFinalPathNameByHandleW(HANDLE file, WCHAR* buffer, DWORD size, DWORD flags);

inline constexpr int SE_FILE_OBJECT = 1;
inline constexpr int SE_REGISTRY_KEY = 4;
inline constexpr DWORD OWNER_SECURITY_INFORMATION = 1;
inline constexpr DWORD DACL_SECURITY_INFORMATION = 4;
inline constexpr DWORD PROTECTED_DACL_SECURITY_INFORMATION = 0x80000000;
inline constexpr DWORD UNPROTECTED_DACL_SECURITY_INFORMATION = 0x20000000;
inline constexpr DWORD ERROR_INVALID_OWNER = 1307;

// Sets the access list of a file or registry key, and the owner of a file. The owner must be the caller, or
// one of their groups that may own files. Unprotected objects inherit entries again. Returns the error code.
DWORD SetSecurityInfo(HANDLE object, int kind, DWORD parts, const void* owner, const void* group,
                      const ACL* dacl, const ACL* sacl);

// Reads the owner and access list of an open file, always both. They are part of the descriptor, which
// callers free with LocalFree. Without a list, everyone has access. Returns the error code.
DWORD GetSecurityInfo(HANDLE object, int kind, DWORD parts, void** owner, void** group, ACL** dacl,
                      ACL** sacl, void** descriptor);

}  // namespace winapi
