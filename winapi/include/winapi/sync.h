// Threads, events, mutexes and waits. All timeouts count the machine's uptime.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr DWORD WAIT_OBJECT_0 = 0;
inline constexpr DWORD WAIT_ABANDONED = 0x80;
inline constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;
inline constexpr DWORD MAXIMUM_WAIT_OBJECTS = 64;

inline constexpr DWORD EVENT_MODIFY_STATE = 0x0002;
inline constexpr DWORD EVENT_ALL_ACCESS = 0x1F0003;
inline constexpr DWORD CREATE_EVENT_MANUAL_RESET = 1;
inline constexpr DWORD CREATE_EVENT_INITIAL_SET = 2;

HANDLE CreateEventW(const SECURITY_ATTRIBUTES* attributes, BOOL manualReset, BOOL initialState,
                    const WCHAR* name);
HANDLE CreateEventExW(const SECURITY_ATTRIBUTES* attributes, const WCHAR* name, DWORD flags, DWORD access);
HANDLE OpenEventW(DWORD access, BOOL inherit, const WCHAR* name);
BOOL SetEvent(HANDLE event);
BOOL ResetEvent(HANDLE event);

HANDLE CreateMutexA(const SECURITY_ATTRIBUTES* attributes, BOOL initialOwner, const char* name);

inline constexpr ULONG OBJ_PERMANENT = 0x10;
inline constexpr ULONG OBJ_CASE_INSENSITIVE = 0x40;
inline constexpr ULONG OBJ_OPENIF = 0x80;
enum EVENT_TYPE : std::int32_t { NotificationEvent = 0, SynchronizationEvent = 1 };

NTSTATUS NtCreateEvent(HANDLE* event, DWORD access, const OBJECT_ATTRIBUTES* attributes, EVENT_TYPE type,
                       BYTE initialState);
NTSTATUS NtOpenEvent(HANDLE* event, DWORD access, const OBJECT_ATTRIBUTES* attributes);

// Names that all programs share until the next reboot. 0 means failure.
using ATOM = WORD;
ATOM GlobalAddAtomW(const WCHAR* name);
ATOM GlobalFindAtomW(const WCHAR* name);

DWORD WaitForSingleObject(HANDLE object, DWORD milliseconds);
DWORD WaitForSingleObjectEx(HANDLE object, DWORD milliseconds, BOOL alertable);
DWORD WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all, DWORD milliseconds);

using ThreadRoutine = unsigned (*)(void*);
std::uintptr_t _beginthreadex(void* security, unsigned stackSize, ThreadRoutine routine, void* argument,
                              unsigned flags, unsigned* threadId);
DWORD GetCurrentThreadId();
HANDLE GetCurrentThread();
HRESULT SetThreadDescription(HANDLE thread, const WCHAR* description);

inline constexpr int THREAD_PRIORITY_IDLE = -15;
inline constexpr int THREAD_PRIORITY_LOWEST = -2;
inline constexpr int THREAD_PRIORITY_BELOW_NORMAL = -1;
inline constexpr int THREAD_PRIORITY_NORMAL = 0;
inline constexpr int THREAD_PRIORITY_ABOVE_NORMAL = 1;
inline constexpr int THREAD_PRIORITY_HIGHEST = 2;
inline constexpr int THREAD_PRIORITY_TIME_CRITICAL = 15;
inline constexpr int THREAD_PRIORITY_ERROR_RETURN = 0x7FFFFFFF;
int GetThreadPriority(HANDLE thread);
BOOL SetThreadPriority(HANDLE thread, int priority);

}  // namespace winapi
