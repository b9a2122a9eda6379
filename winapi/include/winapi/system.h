// System information, and the environment of the process.
#pragma once

#include "winapi/types.h"

namespace winapi {

struct OSVERSIONINFOEXW {
    DWORD dwOSVersionInfoSize;  // always 284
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
inline constexpr DWORD VER_PRODUCT_TYPE = 0x80;
inline constexpr BYTE VER_EQUAL = 1;
inline constexpr BYTE VER_GREATER_EQUAL = 3;
inline constexpr BYTE VER_NT_WORKSTATION = 1;

ULONGLONG VerSetConditionMask(ULONGLONG mask, DWORD type, BYTE condition);
// Supports only VER_GREATER_EQUAL for version numbers, or VER_EQUAL for the product type alone.
BOOL VerifyVersionInfoW(const OSVERSIONINFOEXW* wanted, DWORD types, ULONGLONG conditions);

// Returns the edition. The version is the newest that the caller knows.
BOOL GetProductInfo(DWORD major, DWORD minor, DWORD servicePackMajor, DWORD servicePackMinor, DWORD* edition);

inline constexpr int SM_CLEANBOOT = 67;
inline constexpr int SM_TABLETPC = 86;
inline constexpr int SM_MEDIACENTER = 87;
inline constexpr int SM_STARTER = 88;
inline constexpr int SM_SERVERR2 = 89;
int GetSystemMetrics(int index);

// --- Processors. The service is a 32-bit process, and uses WOW64 on 64-bit systems. ----------------------

inline constexpr WORD PROCESSOR_ARCHITECTURE_INTEL = 0;
inline constexpr WORD PROCESSOR_ARCHITECTURE_ARM = 5;
inline constexpr WORD PROCESSOR_ARCHITECTURE_IA64 = 6;
inline constexpr WORD PROCESSOR_ARCHITECTURE_AMD64 = 9;
inline constexpr WORD PROCESSOR_ARCHITECTURE_ARM64 = 12;

struct SYSTEM_INFO {
    WORD wProcessorArchitecture;
    WORD wReserved;
    DWORD dwPageSize;
    void* lpMinimumApplicationAddress;
    void* lpMaximumApplicationAddress;
    std::uintptr_t dwActiveProcessorMask;
    DWORD dwNumberOfProcessors;
    DWORD dwProcessorType;
    DWORD dwAllocationGranularity;
    WORD wProcessorLevel;
    WORD wProcessorRevision;
};
void GetNativeSystemInfo(SYSTEM_INFO* info);
void GetSystemInfo(SYSTEM_INFO* info);  // as a 32-bit process sees it

inline constexpr WORD IMAGE_FILE_MACHINE_UNKNOWN = 0;
inline constexpr WORD IMAGE_FILE_MACHINE_I386 = 0x014C;
inline constexpr WORD IMAGE_FILE_MACHINE_ARM = 0x01C0;
inline constexpr WORD IMAGE_FILE_MACHINE_IA64 = 0x0200;
inline constexpr WORD IMAGE_FILE_MACHINE_AMD64 = 0x8664;
inline constexpr WORD IMAGE_FILE_MACHINE_ARM64 = 0xAA64;
BOOL IsWow64Process2(HANDLE process, WORD* processMachine, WORD* nativeMachine);
BOOL IsWow64Process(HANDLE process, BOOL* wow64);
BOOL Wow64DisableWow64FsRedirection(void** old);
BOOL Wow64RevertWow64FsRedirection(void* old);

// --- Names and regions --------------------------------------------------------------------------------

// `size` counts characters. It includes the terminator except on output after success.
BOOL GetComputerNameW(WCHAR* buffer, DWORD* size);
BOOL GetComputerNameA(char* buffer, DWORD* size);
inline constexpr int ComputerNamePhysicalDnsFullyQualified = 7;
BOOL GetComputerNameExW(int format, WCHAR* buffer, DWORD* size);

inline constexpr int GEOCLASS_NATION = 16;
inline constexpr int GEO_ISO2 = 4;
inline constexpr int GEOID_NOT_AVAILABLE = -1;
int GetUserGeoID(int geoClass);
int GetGeoInfoW(int location, int type, WCHAR* buffer, int size, WORD language);

inline constexpr DWORD LOCALE_INVARIANT = 0x7F;
inline constexpr DWORD NORM_IGNORECASE = 1;
inline constexpr int CSTR_LESS_THAN = 1;
inline constexpr int CSTR_EQUAL = 2;
inline constexpr int CSTR_GREATER_THAN = 3;
int CompareStringW(DWORD locale, DWORD flags, const WCHAR* a, int lengthA, const WCHAR* b, int lengthB);

// --- Environment --------------------------------------------------------------------------------------

// Returns the length of the text, or the needed size with the terminator.
DWORD GetEnvironmentVariableW(const WCHAR* name, WCHAR* buffer, DWORD size);
BOOL SetEnvironmentVariableW(const WCHAR* name, const WCHAR* value);
// Always returns the size with the terminator.
DWORD ExpandEnvironmentStringsW(const WCHAR* text, WCHAR* buffer, DWORD size);

// --- Power --------------------------------------------------------------------------------------------

struct SYSTEM_POWER_STATUS {
    BYTE ACLineStatus;
    BYTE BatteryFlag;  // 2 low, 4 critical, 128 no battery, 255 unknown
    BYTE BatteryLifePercent;
    BYTE SystemStatusFlag;
    DWORD BatteryLifeTime;
    DWORD BatteryFullLifeTime;
};
BOOL GetSystemPowerStatus(SYSTEM_POWER_STATUS* status);

inline constexpr int SystemPowerCapabilities = 4;  // 76 bytes
NTSTATUS NtPowerInformation(int level, void* in, ULONG inSize, void* out, ULONG outSize);

// On Windows, a reason delays the shutdown and is shown. Here, it is only stored. `window` is null, because
// nothing here has windows.
enum class HWND : std::uintptr_t {};
BOOL ShutdownBlockReasonCreate(HWND window, const WCHAR* reason);
BOOL ShutdownBlockReasonDestroy(HWND window);

// --- Code integrity, firmware, physical memory, processor instructions --------------------------------

struct SYSTEM_CODEINTEGRITY_INFORMATION {
    ULONG Length;  // always 8
    ULONG CodeIntegrityOptions;
};
inline constexpr int SystemCodeIntegrityInformation = 103;
NTSTATUS NtQuerySystemInformation(int informationClass, void* data, ULONG size, ULONG* returned);

// Both return the size of the data, even if it doesn't fit.
UINT GetSystemFirmwareTable(DWORD provider, DWORD table, void* buffer, DWORD size);
UINT EnumSystemFirmwareTables(DWORD provider, void* buffer, DWORD size);

struct OBJECT_ATTRIBUTES;
inline constexpr DWORD SECTION_MAP_READ = 4;
inline constexpr DWORD FILE_MAP_READ = 4;
// Supports only the first megabyte of \Device\PhysicalMemory.
NTSTATUS NtOpenSection(HANDLE* section, DWORD access, const OBJECT_ATTRIBUTES* attributes);
void* MapViewOfFile(HANDLE section, DWORD access, DWORD offsetHigh, DWORD offsetLow, std::size_t bytes);
BOOL UnmapViewOfFile(const void* view);

struct CpuRegisters {
    DWORD eax, ebx, ecx, edx;
};
// Processor instructions whose results tell real machines from virtual ones.
struct Cpu {
    static CpuRegisters Cpuid(DWORD leaf);
    static bool PortProbe();           // whether a hypervisor answers at its port; real machines fault
    static bool IllegalOpcodeProbe();  // whether a hypervisor handles the instruction 0F 3F 07 0B
};

}  // namespace winapi
