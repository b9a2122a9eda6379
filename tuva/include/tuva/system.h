// The running Windows, and the system functions that not every Windows has.
#pragma once

#include <cstdint>

#include "tuva/result.h"
#include "winapi/types.h"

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

// (major << 8) | minor, such as 0x0A00 for Windows 10 and 11; 0 when the version is unknown.
std::uint32_t GetOsVersionCode();

}  // namespace tuva::system
