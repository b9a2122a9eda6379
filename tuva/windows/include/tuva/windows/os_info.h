// How statistics and diagnostics describe the running Windows.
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
    std::uint32_t family = 0;  // Windows
    std::uint32_t major = 0;
    std::uint32_t minor = 0;
    std::uint32_t build = 0;
    std::uint32_t servicePackMajor = 0;
    std::uint32_t updateBuildRevision = 0;
    std::uint32_t architecture = kX86;  // of the system, not the process
    std::uint32_t isServer = 0;
    std::uint32_t productType = 0;  // the edition's number, 0 when it is unknown
};
// Gathered once.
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
// Windows 10 and 11 for many users at once: a server edition that counts as a client.
bool IsEnterpriseMultiSession();

// "Windows 11", "Windows Server 2019" or "Unknown", by version and product type alone.
result_t GetWindowsProductName(string16_t& name);
// "Microsoft Windows 10 10.0.19045 Service Pack 0 Build 19045"
result_t GetOsDescription(string16_t& text);

// These three are found out once.
enum class InstallationType : std::uint32_t { Other = 0, Client = 1, Server = 2, ServerCore = 3, Absent = 4 };
InstallationType GetInstallationType();
bool IsServerInstalledAsClient();
bool IsServerSystem();  // and not installed as a client

}  // namespace tuva::sys_info
