// Logon sessions, their processes, and remote callers.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr HANDLE WTS_CURRENT_SERVER_HANDLE{};
inline constexpr DWORD RPC_S_NO_CALL_ACTIVE = 1725;

// Returns 0xFFFFFFFF if there is none.
DWORD WTSGetActiveConsoleSessionId();
// Returns the session user's primary token; the limited one if there are two. Only the system may call this.
BOOL WTSQueryUserToken(ULONG session, HANDLE* token);

enum WTS_INFO_CLASS : std::int32_t { WTSConnectState = 8, WTSSessionInfo = 24 };
enum WTS_CONNECTSTATE_CLASS : std::int32_t { WTSActive = 0, WTSDisconnected = 4 };
struct WTSINFOW {
    WTS_CONNECTSTATE_CLASS State;
    DWORD SessionId;
    DWORD IncomingBytes, OutgoingBytes, IncomingFrames, OutgoingFrames;
    DWORD IncomingCompressedBytes, OutgoingCompressedBytes;
    WCHAR WinStationName[32];
    WCHAR Domain[17];
    WCHAR UserName[21];
    LONGLONG ConnectTime, DisconnectTime, LastInputTime, LogonTime, CurrentTime;
};
// Callers free the results of these functions with WTSFreeMemory.
BOOL WTSQuerySessionInformationW(HANDLE server, DWORD session, WTS_INFO_CLASS what, WCHAR** buffer,
                                 DWORD* bytes);
struct WTS_PROCESS_INFOW {
    DWORD SessionId;
    DWORD ProcessId;
    WCHAR* pProcessName;
    void* pUserSid;
};
BOOL WTSEnumerateProcessesW(HANDLE server, DWORD reserved, DWORD version, WTS_PROCESS_INFOW** processes,
                            DWORD* count);
void WTSFreeMemory(void* memory);

// Returns the process whose remote call this thread serves.
LONG I_RpcBindingInqLocalClientPID(void* binding, ULONG* id);

}  // namespace winapi
