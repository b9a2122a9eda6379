// Describes the running Windows.
#pragma once

#include "tuva/string.h"

namespace tuva::sys_info {

inline constexpr std::uint32_t kX86 = 0;
inline constexpr std::uint32_t kX64 = 1;
inline constexpr std::uint32_t kIa64 = 2;
inline constexpr std::uint32_t kArm = 3;
inline constexpr std::uint32_t kArm64 = 4;
inline constexpr std::uint32_t kOtherArchitecture = 7;

struct OsInfo {
    std::uint32_t family = 0;  // 0: Windows
    std::uint32_t major = 0;
    std::uint32_t minor = 0;
    std::uint32_t build = 0;
    std::uint32_t servicePackMajor = 0;
    std::uint32_t updateBuildRevision = 0;
    std::uint32_t architecture = kX86;  // of the system, not the process
    std::uint32_t isServer = 0;
    std::uint32_t productType = 0;  // number of the edition, or 0 if unknown
};
// Caches the result.
result_t GetOsInfo(OsInfo& info);

struct OsProductName {
    string16_t vendor;
    string16_t name;
    string16_t version;
    string16_t edition;
    string16_t platform;
    string16_t servicePack;
};
result_t GetOSProductNameEx(OsProductName& name);

result_t GetNativeArchitecture(std::uint32_t& architecture);
// Returns true for multi-session editions of Windows 10 and 11: server editions that count as clients.
bool IsEnterpriseMultiSession();

// Gets a name such as "Windows Server 2019", or "Unknown". Here, multi-session editions count as servers.
result_t GetWindowsProductName(string16_t& name);
// Gets text such as "Microsoft Windows 10 10.0.19045 Service Pack 0 Build 19045".
result_t GetOsDescription(string16_t& text);

// These three functions cache their results.
enum class InstallationType : std::uint32_t { Other = 0, Client = 1, Server = 2, ServerCore = 3, Absent = 4 };
InstallationType GetInstallationType();
bool IsServerInstalledAsClient();
bool IsServerSystem();  // false if installed as a client

}  // namespace tuva::sys_info
