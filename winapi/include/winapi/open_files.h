// Where the handle of a file or folder leads, and who may use what a handle leads to.
#pragma once

#include "winapi/types.h"

namespace winapi {

// "\\?\C:\...", with links followed and names as the disk spells them. Answers the length; when the buffer is
// too small, the size that is needed.
DWORD GetFinalPathNameByHandleW(HANDLE file, WCHAR* buffer, DWORD size, DWORD flags);

inline constexpr int SE_FILE_OBJECT = 1;
inline constexpr int SE_REGISTRY_KEY = 4;
inline constexpr DWORD OWNER_SECURITY_INFORMATION = 1;
inline constexpr DWORD DACL_SECURITY_INFORMATION = 4;
inline constexpr DWORD PROTECTED_DACL_SECURITY_INFORMATION = 0x80000000;
inline constexpr DWORD UNPROTECTED_DACL_SECURITY_INFORMATION = 0x20000000;
inline constexpr DWORD ERROR_INVALID_OWNER = 1307;

// Sets the access list, and of files also the owner: the caller, or a group that he may make one. Without the
// protection, the entries of the folder or key above come down to it again. Answers the error.
DWORD SetSecurityInfo(HANDLE object, int kind, DWORD parts, const void* owner, const void* group,
                      const ACL* dacl, const ACL* sacl);

// Owner and access list of an open file, both at once. They lie in the descriptor, which is freed with
// LocalFree. Without a list everybody has access. Answers the error.
DWORD GetSecurityInfo(HANDLE object, int kind, DWORD parts, void** owner, void** group, ACL** dacl,
                      ACL** sacl, void** descriptor);

}  // namespace winapi
