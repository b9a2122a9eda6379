// Working sets, the file cache, and physical pages that a process maps itself.
#pragma once

#include "winapi/types.h"

namespace winapi {

using SIZE_T = std::size_t;
using ULONG_PTR = std::uintptr_t;

// On Windows, sizes of -1 empty the working set. Here, nothing changes.
BOOL SetProcessWorkingSetSize(HANDLE process, SIZE_T minimum, SIZE_T maximum);
// On Windows, sizes of -1 empty the cache. Here, the function only checks the privilege.
BOOL SetSystemFileCacheSize(SIZE_T minimum, SIZE_T maximum, DWORD flags);

enum SYSTEM_INFORMATION_CLASS : std::int32_t { SystemMemoryListInformation = 80 };
enum SYSTEM_MEMORY_LIST_COMMAND : std::int32_t { MemoryFlushModifiedList = 3 };
NTSTATUS NtSetSystemInformation(SYSTEM_INFORMATION_CLASS what, const void* information, ULONG size);

enum PROCESSINFOCLASS : std::int32_t { ProcessVmCounters = 3 };
struct VM_COUNTERS {
    SIZE_T PeakVirtualSize;
    SIZE_T VirtualSize;
    ULONG PageFaultCount;
    SIZE_T PeakWorkingSetSize;
    SIZE_T WorkingSetSize;
    SIZE_T QuotaPeakPagedPoolUsage;
    SIZE_T QuotaPagedPoolUsage;
    SIZE_T QuotaPeakNonPagedPoolUsage;
    SIZE_T QuotaNonPagedPoolUsage;
    SIZE_T PagefileUsage;
    SIZE_T PeakPagefileUsage;
};
// Fills in only `WorkingSetSize`.
NTSTATUS NtQueryInformationProcess(HANDLE process, PROCESSINFOCLASS what, void* information, ULONG size,
                                   ULONG* needed);

inline constexpr DWORD MEM_RESERVE = 0x00002000;
inline constexpr DWORD MEM_RELEASE = 0x00008000;
inline constexpr DWORD MEM_PHYSICAL = 0x00400000;
inline constexpr DWORD PAGE_READWRITE = 0x04;

// Supports only reserving addresses for physical pages.
void* VirtualAlloc(void* address, SIZE_T size, DWORD type, DWORD protection);
BOOL VirtualFree(void* address, SIZE_T size, DWORD type);
BOOL VirtualLock(const void* address, SIZE_T size);
BOOL VirtualUnlock(const void* address, SIZE_T size);

// `count` is the requested number of pages on input, and the allocated or freed one on output.
BOOL AllocateUserPhysicalPages(HANDLE process, ULONG_PTR* count, ULONG_PTR* pages);
BOOL FreeUserPhysicalPages(HANDLE process, ULONG_PTR* count, const ULONG_PTR* pages);
// Without pages, unmaps the range. Pages keep their content while unmapped.
BOOL MapUserPhysicalPages(void* address, ULONG_PTR count, const ULONG_PTR* pages);

}  // namespace winapi
