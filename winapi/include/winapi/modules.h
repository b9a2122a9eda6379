// Libraries with their exports and file names, and version resources.
#pragma once

#include "winapi/types.h"

namespace winapi {

using FARPROC = void (*)();

inline constexpr DWORD LOAD_LIBRARY_AS_DATAFILE = 0x02;
inline constexpr DWORD LOAD_WITH_ALTERED_SEARCH_PATH = 0x08;
inline constexpr DWORD LOAD_LIBRARY_AS_IMAGE_RESOURCE = 0x20;
// On Windows, a handle obtained with this flag holds no reference, so it must not be passed to
// FreeLibrary.
inline constexpr DWORD GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT = 2;
inline constexpr DWORD GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS = 4;

HMODULE LoadLibraryW(const WCHAR* name);
HMODULE LoadLibraryA(const char* name);
HMODULE LoadLibraryExW(const WCHAR* name, HANDLE reserved, DWORD flags);
BOOL FreeLibrary(HMODULE module);
FARPROC GetProcAddress(HMODULE module, const char* name);
HMODULE GetModuleHandleW(const WCHAR* name);
// With GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS, `name` is a code address.
BOOL GetModuleHandleExW(DWORD flags, const WCHAR* name, HMODULE* module);
DWORD GetModuleFileNameW(HMODULE module, WCHAR* buffer, DWORD size);
// Takes the size before the buffer, unlike GetModuleFileNameW.
DWORD GetDllDirectoryW(DWORD size, WCHAR* buffer);

struct VS_FIXEDFILEINFO {
    DWORD dwSignature;  // 0xFEEF04BD
    DWORD dwStrucVersion;
    DWORD dwFileVersionMS;
    DWORD dwFileVersionLS;
    DWORD dwProductVersionMS;
    DWORD dwProductVersionLS;
    DWORD dwFileFlagsMask;
    DWORD dwFileFlags;
    DWORD dwFileOS;
    DWORD dwFileType;
    DWORD dwFileSubtype;
    DWORD dwFileDateMS;
    DWORD dwFileDateLS;
};

DWORD GetFileVersionInfoSizeW(const WCHAR* file, DWORD* always_zero);
BOOL GetFileVersionInfoW(const WCHAR* file, DWORD reserved, DWORD size, void* data);
// On Windows, `value` receives a pointer into `data`, so the buffer must outlive it.
BOOL VerQueryValueW(const void* data, const WCHAR* block, void** value, UINT* length);

// Returns null if the module or the export is missing.
template <class Function>
Function* GetExport(const WCHAR* module, const char* name) {
    // Only looks the module up and never loads it, so the pointer is usable only while something
    // else keeps the module loaded. The cast is unchecked: `Function` must match the export's real
    // signature.
    return reinterpret_cast<Function*>(GetProcAddress(GetModuleHandleW(module), name));
}

}  // namespace winapi
