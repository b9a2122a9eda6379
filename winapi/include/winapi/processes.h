// Processes, their environment, and wait chains.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr DWORD PROCESS_TERMINATE = 0x0001;
inline constexpr DWORD PROCESS_VM_READ = 0x0010;
inline constexpr DWORD PROCESS_QUERY_INFORMATION = 0x0400;
inline constexpr DWORD PROCESS_QUERY_LIMITED_INFORMATION = 0x1000;
inline constexpr DWORD PROCESS_ALL_ACCESS = 0x1FFFFF;
inline constexpr DWORD STILL_ACTIVE = 259;

inline constexpr DWORD CREATE_SUSPENDED = 0x00000004;
inline constexpr DWORD CREATE_UNICODE_ENVIRONMENT = 0x00000400;
inline constexpr DWORD CREATE_BREAKAWAY_FROM_JOB = 0x01000000;
inline constexpr DWORD CREATE_NO_WINDOW = 0x08000000;

struct STARTUPINFOW {
    DWORD cb;
    WCHAR* lpReserved;
    WCHAR* lpDesktop;
    WCHAR* lpTitle;
    DWORD dwX, dwY, dwXSize, dwYSize, dwXCountChars, dwYCountChars, dwFillAttribute, dwFlags;
    WORD wShowWindow;
    WORD cbReserved2;
    BYTE* lpReserved2;
    HANDLE hStdInput, hStdOutput, hStdError;
};

struct PROCESS_INFORMATION {
    HANDLE hProcess;
    HANDLE hThread;
    DWORD dwProcessId;
    DWORD dwThreadId;
};

BOOL CreateProcessW(const WCHAR* application, WCHAR* commandLine, const SECURITY_ATTRIBUTES* process,
                    const SECURITY_ATTRIBUTES* thread, BOOL inheritHandles, DWORD flags, void* environment,
                    const WCHAR* folder, const STARTUPINFOW* startup, PROCESS_INFORMATION* information);
BOOL CreateProcessAsUserW(HANDLE token, const WCHAR* application, WCHAR* commandLine,
                          const SECURITY_ATTRIBUTES* process, const SECURITY_ATTRIBUTES* thread,
                          BOOL inheritHandles, DWORD flags, void* environment, const WCHAR* folder,
                          const STARTUPINFOW* startup, PROCESS_INFORMATION* information);
// Returns 1 if the thread was suspended, 0 if it wasn't, or 0xFFFFFFFF on failure.
DWORD ResumeThread(HANDLE thread);
BOOL TerminateProcess(HANDLE process, UINT exitCode);
// Ends the service process immediately.
[[noreturn]] void FailFast(DWORD code);
BOOL GetExitCodeProcess(HANDLE process, DWORD* exitCode);

HANDLE OpenProcess(DWORD access, BOOL inherit, DWORD id);
HANDLE GetCurrentProcess();
DWORD GetCurrentProcessId();
BOOL ProcessIdToSessionId(DWORD id, DWORD* session);
BOOL GetProcessTimes(HANDLE process, FILETIME* created, FILETIME* ended, FILETIME* kernel, FILETIME* user);
BOOL QueryFullProcessImageNameW(HANDLE process, DWORD flags, WCHAR* buffer, DWORD* size);
// Truncates names that don't fit, and then returns the size of the buffer.
DWORD GetModuleFileNameExW(HANDLE process, HMODULE module, WCHAR* buffer, DWORD size);
// Copies the device path, such as \Device\HarddiskVolume3\a.exe, and returns its length.
DWORD GetProcessImageFileNameW(HANDLE process, WCHAR* buffer, DWORD size);
BOOL IsProcessInJob(HANDLE process, HANDLE job, BOOL* result);
BOOL IsDebuggerPresent();

inline constexpr ULONG FLG_APPLICATION_VERIFIER = 0x100;
inline constexpr ULONG FLG_HEAP_PAGE_ALLOCS = 0x2000000;
ULONG RtlGetNtGlobalFlags();

inline constexpr DWORD TH32CS_SNAPPROCESS = 2;

struct PROCESSENTRY32W {
    DWORD dwSize;
    DWORD cntUsage;
    DWORD th32ProcessID;
    std::uintptr_t th32DefaultHeapID;
    DWORD th32ModuleID;
    DWORD cntThreads;
    DWORD th32ParentProcessID;
    LONG pcPriClassBase;
    DWORD dwFlags;
    WCHAR szExeFile[260];
};

HANDLE CreateToolhelp32Snapshot(DWORD flags, DWORD id);
BOOL Process32FirstW(HANDLE snapshot, PROCESSENTRY32W* entry);
BOOL Process32NextW(HANDLE snapshot, PROCESSENTRY32W* entry);

// Zero-terminated NAME=value texts, followed by another terminator.
BOOL CreateEnvironmentBlock(void** environment, HANDLE token, BOOL inherit);
BOOL DestroyEnvironmentBlock(void* environment);

// One link in the chain of what a thread waits for.
struct WAITCHAIN_NODE_INFO {
    enum TYPE : std::int32_t { WctThreadType = 8 };
    enum STATUS : std::int32_t { WctStatusRunning = 2, WctStatusBlocked = 3 };
    TYPE ObjectType;
    STATUS ObjectStatus;
    union {
        struct {
            WCHAR ObjectName[128];
            LONGLONG Timeout;
            BOOL Alertable;
        } LockObject;
        struct {
            DWORD ProcessId;
            DWORD ThreadId;
            DWORD WaitTime;
            DWORD ContextSwitches;
        } ThreadObject;
    };
};
static_assert(sizeof(WAITCHAIN_NODE_INFO) == 280);

enum class HWCT : std::uintptr_t {};
HWCT OpenThreadWaitChainSession(DWORD flags, void* callback);
BOOL GetThreadWaitChain(HWCT session, std::uintptr_t context, DWORD flags, DWORD threadId, DWORD* nodeCount,
                        WAITCHAIN_NODE_INFO* nodes, BOOL* isCycle);
void CloseThreadWaitChainSession(HWCT session);

}  // namespace winapi
