// The registry. Names of keys and values ignore case. 32-bit and 64-bit programs share one view.
#pragma once

#include "winapi/types.h"

namespace winapi {

using LSTATUS = LONG;

inline constexpr HKEY HKEY_CLASSES_ROOT{0x80000000};
inline constexpr HKEY HKEY_CURRENT_USER{0x80000001};
inline constexpr HKEY HKEY_LOCAL_MACHINE{0x80000002};
inline constexpr HKEY HKEY_USERS{0x80000003};
inline constexpr HKEY HKEY_CURRENT_CONFIG{0x80000005};

inline constexpr DWORD KEY_QUERY_VALUE = 0x0001;
inline constexpr DWORD KEY_SET_VALUE = 0x0002;
inline constexpr DWORD KEY_CREATE_SUB_KEY = 0x0004;
inline constexpr DWORD KEY_ENUMERATE_SUB_KEYS = 0x0008;
inline constexpr DWORD KEY_NOTIFY = 0x0010;
inline constexpr DWORD KEY_WOW64_64KEY = 0x0100;
inline constexpr DWORD KEY_WOW64_32KEY = 0x0200;
inline constexpr DWORD KEY_READ = 0x20019;
inline constexpr DWORD KEY_WRITE = 0x20006;
inline constexpr DWORD KEY_ALL_ACCESS = 0xF003F;

inline constexpr DWORD REG_NONE = 0;
inline constexpr DWORD REG_SZ = 1;
inline constexpr DWORD REG_EXPAND_SZ = 2;
inline constexpr DWORD REG_BINARY = 3;
inline constexpr DWORD REG_DWORD = 4;
inline constexpr DWORD REG_MULTI_SZ = 7;
inline constexpr DWORD REG_QWORD = 11;

inline constexpr DWORD REG_CREATED_NEW_KEY = 1;
inline constexpr DWORD REG_OPENED_EXISTING_KEY = 2;

LSTATUS RegOpenKeyExW(HKEY key, const WCHAR* subKey, DWORD options, DWORD access, HKEY* result);
LSTATUS RegCreateKeyExW(HKEY key, const WCHAR* subKey, DWORD reserved, const WCHAR* keyClass, DWORD options,
                        DWORD access, const SECURITY_ATTRIBUTES* attributes, HKEY* result,
                        DWORD* disposition);
LSTATUS RegCloseKey(HKEY key);
LSTATUS RegDeleteKeyW(HKEY key, const WCHAR* subKey);

LSTATUS RegQueryValueExW(HKEY key, const WCHAR* value, DWORD* reserved, DWORD* type, void* data, DWORD* size);
LSTATUS RegSetValueExW(HKEY key, const WCHAR* value, DWORD reserved, DWORD type, const void* data,
                       DWORD size);

LSTATUS RegEnumKeyExW(HKEY key, DWORD index, WCHAR* name, DWORD* size, DWORD* reserved, WCHAR* keyClass,
                      DWORD* classSize, FILETIME* lastWrite);
LSTATUS RegEnumValueW(HKEY key, DWORD index, WCHAR* name, DWORD* nameSize, DWORD* reserved, DWORD* type,
                      void* data, DWORD* size);

inline constexpr DWORD REG_NOTIFY_CHANGE_NAME = 1;
inline constexpr DWORD REG_NOTIFY_CHANGE_ATTRIBUTES = 2;
inline constexpr DWORD REG_NOTIFY_CHANGE_LAST_SET = 4;
inline constexpr DWORD REG_NOTIFY_CHANGE_SECURITY = 8;
// Never waits. Signals the event once: on the first matching change, or when the key is deleted or closed.
LSTATUS RegNotifyChangeKeyValue(HKEY key, BOOL subtree, DWORD filter, HANDLE event, BOOL asynchronous);

LSTATUS RegOpenCurrentUser(DWORD access, HKEY* result);
LSTATUS RegOpenUserClassesRoot(HANDLE token, DWORD options, DWORD access, HKEY* result);

}  // namespace winapi
