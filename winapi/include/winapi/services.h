// Windows services, and the components of the network configuration.
#pragma once

#include "winapi/com.h"

namespace winapi {

inline constexpr DWORD ERROR_SERVICE_REQUEST_TIMEOUT = 1053;
inline constexpr DWORD ERROR_SERVICE_ALREADY_RUNNING = 1056;
inline constexpr DWORD ERROR_SERVICE_DISABLED = 1058;
inline constexpr DWORD ERROR_SERVICE_DOES_NOT_EXIST = 1060;
inline constexpr DWORD ERROR_SERVICE_NOT_ACTIVE = 1062;

inline constexpr DWORD SC_MANAGER_ALL_ACCESS = 0xF003F;

inline constexpr DWORD SERVICE_QUERY_CONFIG = 0x0001;
inline constexpr DWORD SERVICE_QUERY_STATUS = 0x0004;
inline constexpr DWORD SERVICE_START = 0x0010;
inline constexpr DWORD SERVICE_STOP = 0x0020;
inline constexpr DWORD SERVICE_PAUSE_CONTINUE = 0x0040;
inline constexpr DWORD SERVICE_INTERROGATE = 0x0080;
inline constexpr DWORD SERVICE_ALL_ACCESS = 0xF01FF;

SC_HANDLE OpenSCManagerW(const WCHAR* machine, const WCHAR* database, DWORD access);
SC_HANDLE OpenServiceW(SC_HANDLE manager, const WCHAR* name, DWORD access);
BOOL CloseServiceHandle(SC_HANDLE handle);

inline constexpr DWORD SERVICE_STOPPED = 1;
inline constexpr DWORD SERVICE_START_PENDING = 2;
inline constexpr DWORD SERVICE_STOP_PENDING = 3;
inline constexpr DWORD SERVICE_RUNNING = 4;
inline constexpr DWORD SERVICE_CONTINUE_PENDING = 5;
inline constexpr DWORD SERVICE_PAUSE_PENDING = 6;
inline constexpr DWORD SERVICE_PAUSED = 7;

struct SERVICE_STATUS {
    DWORD dwServiceType;
    DWORD dwCurrentState;
    DWORD dwControlsAccepted;
    DWORD dwWin32ExitCode;
    DWORD dwServiceSpecificExitCode;
    DWORD dwCheckPoint;
    DWORD dwWaitHint;
};
struct SERVICE_STATUS_PROCESS : SERVICE_STATUS {
    DWORD dwProcessId;
    DWORD dwServiceFlags;
};
inline constexpr int SC_STATUS_PROCESS_INFO = 0;

BOOL QueryServiceStatus(SC_HANDLE service, SERVICE_STATUS* status);
BOOL QueryServiceStatusEx(SC_HANDLE service, int level, BYTE* buffer, DWORD size, DWORD* needed);

inline constexpr DWORD SERVICE_AUTO_START = 2;
inline constexpr DWORD SERVICE_DEMAND_START = 3;
inline constexpr DWORD SERVICE_DISABLED = 4;

struct QUERY_SERVICE_CONFIGW {
    DWORD dwServiceType;
    DWORD dwStartType;
    DWORD dwErrorControl;
    WCHAR* lpBinaryPathName;
    WCHAR* lpLoadOrderGroup;
    DWORD dwTagId;
    WCHAR* lpDependencies;
    WCHAR* lpServiceStartName;
    WCHAR* lpDisplayName;  // service name, stored in the buffer; the other texts are null
};
BOOL QueryServiceConfigW(SC_HANDLE service, QUERY_SERVICE_CONFIGW* config, DWORD size, DWORD* needed);

inline constexpr DWORD SERVICE_CONFIG_LAUNCH_PROTECTED = 12;
struct SERVICE_LAUNCH_PROTECTED_INFO {
    DWORD dwLaunchProtected;
};
BOOL QueryServiceConfig2W(SC_HANDLE service, DWORD level, BYTE* buffer, DWORD size, DWORD* needed);

inline constexpr DWORD SERVICE_CONTROL_STOP = 1;
inline constexpr DWORD SERVICE_CONTROL_CONTINUE = 3;
BOOL StartServiceW(SC_HANDLE service, DWORD count, const WCHAR** arguments);
BOOL ControlService(SC_HANDLE service, DWORD control, SERVICE_STATUS* status);

struct INetCfgComponent : IUnknown {
    static constexpr GUID kIid{0xC0E8AE99, 0x306E, 0x11D1, {0xAA, 0xCF, 0x00, 0x80, 0x5F, 0xC1, 0x27, 0x0E}};
};

inline constexpr GUID CLSID_CNetCfg{
    0x5B035261, 0x40F9, 0x11D1, {0xAA, 0xEC, 0x00, 0x80, 0x5F, 0xC1, 0x27, 0x0E}};
struct INetCfg : IUnknown {
    static constexpr GUID kIid{0xC0E8AE93, 0x306E, 0x11D1, {0xAA, 0xCF, 0x00, 0x80, 0x5F, 0xC1, 0x27, 0x0E}};
    virtual HRESULT Initialize(void* reserved) = 0;
    virtual HRESULT Uninitialize() = 0;
    // Returns S_FALSE if there is no such component.
    virtual HRESULT FindComponent(const WCHAR* id, INetCfgComponent** component) = 0;
};

}  // namespace winapi
