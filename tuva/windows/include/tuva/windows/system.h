// The running Windows, and the system functions that not every Windows has.
#pragma once

#include <cstdint>

#include "tuva/result.h"
#include "winapi/system.h"

namespace tuva::system {

// Null where the system lacks the function.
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
// Asks the system once and keeps the answer, a failure too.
result_t GetOsVersion(OsVersion& version);

result_t GetOsVersion(winapi::OSVERSIONINFOEXW& version);

// (major << 8) | minor, such as 0x0A00 for Windows 10 and 11; 0 when the version is unknown.
std::uint32_t GetOsVersionCode();
// Never before Windows 10.
bool IsWindowsBuildAtLeast(std::uint32_t build);
// The revision within the build, read anew; 0 when it is unknown.
std::uint32_t ReadOsUbr();

// Of the system itself, whatever the process runs under.
winapi::SYSTEM_INFO GetNativeSystemInfo();

}  // namespace tuva::system

namespace tuva {

// Since the system's start, in units of 100 ns. Where the system lacks the function it wraps after 49 days.
std::uint64_t GetTickCount64();

}  // namespace tuva
