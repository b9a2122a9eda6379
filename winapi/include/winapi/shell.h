// Special folders by number, and shortcuts.
#pragma once

#include "winapi/com.h"

namespace winapi {

inline constexpr int CSIDL_COMMON_PROGRAMS = 0x17;  // start menu folder for all users
inline constexpr int CSIDL_COMMON_APPDATA = 0x23;
inline constexpr int CSIDL_WINDOWS = 0x24;
inline constexpr int CSIDL_SYSTEM = 0x25;
inline constexpr int CSIDL_PROGRAM_FILES = 0x26;
inline constexpr int CSIDL_SYSTEMX86 = 0x29;
inline constexpr int CSIDL_PROGRAM_FILESX86 = 0x2A;

inline constexpr DWORD SHGFP_TYPE_CURRENT = 0;

// `path` must hold 260 characters. These folders are the same for every token.
HRESULT SHGetFolderPathW(HANDLE window, int folder, HANDLE token, DWORD flags, WCHAR* path);

inline constexpr auto E_INSUFFICIENT_BUFFER = static_cast<HRESULT>(0x8007007A);
inline constexpr DWORD SLGP_RAWPATH = 4;
inline constexpr DWORD STGM_READWRITE = 2;

inline constexpr GUID CLSID_ShellLink{0x00021401, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
struct IShellLinkW : IUnknown {
    static constexpr GUID kIid{0x000214F9, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
    virtual HRESULT GetPath(WCHAR* path, int size, void* found, DWORD flags) = 0;
    virtual HRESULT SetDescription(const WCHAR* description) = 0;
    virtual HRESULT SetPath(const WCHAR* path) = 0;
};
struct IPersistFile : IUnknown {  // implemented by the same object
    static constexpr GUID kIid{0x0000010B, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
    virtual HRESULT Load(const WCHAR* path, DWORD mode) = 0;
    virtual HRESULT Save(const WCHAR* path, BOOL remember) = 0;
};

}  // namespace winapi
