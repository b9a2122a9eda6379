// The version of Windows, and functions that not every version has.
#pragma once

#include <cstdint>

#include "tuva/result.h"
#include "winapi/system.h"

namespace tuva::system {

// Pointers are null if Windows lacks the function.
struct Entries {
    winapi::WORD (*RtlCaptureStackBackTrace)(winapi::ULONG, winapi::ULONG, void**, winapi::ULONG*);
    winapi::ULONG (*RtlNtStatusToDosError)(winapi::NTSTATUS);
    winapi::NTSTATUS (*RtlAdjustPrivilege)(winapi::ULONG, winapi::BYTE, winapi::BYTE, winapi::BYTE*);
    winapi::NTSTATUS (*NtSetInformationFile)(winapi::HANDLE, void*, const void*, winapi::ULONG, int);
};
Entries OptionalEntries();

struct OsVersion {
    std::uint32_t major = 0, minor = 0, build = 0, servicePack = 0, revision = 0;
};
// Caches the result, even a failure.
result_t GetOsVersion(OsVersion& version);

result_t GetOsVersion(winapi::OSVERSIONINFOEXW& version);

// Returns (major << 8) | minor, such as 0x0A00 for Windows 10 and 11, or 0 if unknown.
std::uint32_t GetOsVersionCode();
// Always returns false before Windows 10.
bool IsWindowsBuildAtLeast(std::uint32_t build);
// Returns the current revision of the build, without caching, or 0 if unknown.
std::uint32_t ReadOsUbr();

// Describes the actual system, even to a 32-bit process on 64-bit Windows.
winapi::SYSTEM_INFO GetNativeSystemInfo();

}  // namespace tuva::system

namespace tuva {

// Returns the time since Windows started, in units of 100 ns. It wraps after 49 days if Windows doesn't have
// this function.
std::uint64_t GetTickCount64();

}  // namespace tuva
