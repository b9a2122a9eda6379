// What the system says of itself.
#pragma once

#include "winapi/types.h"

namespace winapi {

struct OSVERSIONINFOEXW {
    DWORD dwOSVersionInfoSize;  // 284
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;
    WCHAR szCSDVersion[128];
    WORD wServicePackMajor;
    WORD wServicePackMinor;
    WORD wSuiteMask;
    BYTE wProductType;  // 1 workstation, 2 domain controller, 3 server
    BYTE wReserved;
};
static_assert(sizeof(OSVERSIONINFOEXW) == 284);

NTSTATUS RtlGetVersion(OSVERSIONINFOEXW* version);

inline constexpr DWORD VER_MINORVERSION = 0x01;
inline constexpr DWORD VER_MAJORVERSION = 0x02;
inline constexpr DWORD VER_BUILDNUMBER = 0x04;
inline constexpr DWORD VER_SERVICEPACKMAJOR = 0x20;
inline constexpr BYTE VER_GREATER_EQUAL = 3;

ULONGLONG VerSetConditionMask(ULONGLONG mask, DWORD type, BYTE condition);
// Knows VER_GREATER_EQUAL, the only condition that anybody asks with.
BOOL VerifyVersionInfoW(const OSVERSIONINFOEXW* wanted, DWORD types, ULONGLONG conditions);

}  // namespace winapi
