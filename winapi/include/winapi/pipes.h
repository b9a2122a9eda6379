// Named pipes and overlapped I/O.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr DWORD ERROR_BROKEN_PIPE = 109;
inline constexpr DWORD ERROR_PIPE_BUSY = 231;
inline constexpr DWORD ERROR_NO_DATA = 232;
inline constexpr DWORD ERROR_PIPE_NOT_CONNECTED = 233;
inline constexpr DWORD ERROR_PIPE_CONNECTED = 535;
inline constexpr DWORD ERROR_OPERATION_ABORTED = 995;
inline constexpr DWORD ERROR_IO_INCOMPLETE = 996;
inline constexpr DWORD ERROR_IO_PENDING = 997;

struct OVERLAPPED {
    std::uintptr_t Internal;
    std::uintptr_t InternalHigh;
    DWORD Offset;
    DWORD OffsetHigh;
    HANDLE hEvent;
};

inline constexpr DWORD PIPE_ACCESS_DUPLEX = 0x00000003;
inline constexpr DWORD FILE_FLAG_FIRST_PIPE_INSTANCE = 0x00080000;
inline constexpr DWORD FILE_FLAG_OVERLAPPED = 0x40000000;

// Creates a two-way byte pipe for one server and one client at a time. The server's end needs an OVERLAPPED:
// operations reset its event, and reads and writes return ERROR_IO_PENDING even if already complete. Clients
// open the name with CreateFileW, and use plain ReadFile and WriteFile. Data stays readable after its writer
// has closed the pipe, and writes never wait for the reader.
HANDLE CreateNamedPipeW(const WCHAR* name, DWORD openMode, DWORD pipeMode, DWORD instances, DWORD outSize,
                        DWORD inSize, DWORD timeout, const SECURITY_ATTRIBUTES* attributes);
BOOL ConnectNamedPipe(HANDLE pipe, OVERLAPPED* overlapped);
BOOL DisconnectNamedPipe(HANDLE pipe);  // discards what the client hasn't read
BOOL GetNamedPipeClientProcessId(HANDLE pipe, ULONG* id);

BOOL GetOverlappedResult(HANDLE file, OVERLAPPED* overlapped, DWORD* transferred, BOOL wait);  // never waits
BOOL CancelIo(HANDLE file);  // only operations of the calling thread

}  // namespace winapi
