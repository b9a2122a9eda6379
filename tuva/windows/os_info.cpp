#include "tuva/windows/os_info.h"

#include <span>
#include <tuple>

#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/windows/library.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/system.h"
#include "winapi/machine.h"
#include "winapi/modules.h"

namespace tuva::sys_info {
namespace {

using winapi::OSVERSIONINFOEXW;

constexpr std::uint8_t kWorkstation = 1;
constexpr std::uint8_t kDomainController = 2;
constexpr std::uint8_t kServer = 3;
constexpr std::uint32_t kWindowsNt = 2;  // the only supported platform

constexpr std::u16string_view kMultiSession = u"Enterprise multi-session";

// Bits of `wSuiteMask`.
constexpr std::uint16_t kSmallBusiness = 0x0001;
constexpr std::uint16_t kEnterprise = 0x0002;
constexpr std::uint16_t kSmallBusinessRestricted = 0x0020;
constexpr std::uint16_t kEmbedded = 0x0040;
constexpr std::uint16_t kDatacenter = 0x0080;
constexpr std::uint16_t kPersonal = 0x0200;
constexpr std::uint16_t kBlade = 0x0400;
constexpr std::uint16_t kStorageServer = 0x2000;
constexpr std::uint16_t kComputeServer = 0x4000;
constexpr std::uint16_t kHomeServer = 0x8000;

bool HasAll(const OSVERSIONINFOEXW& os, std::uint16_t suites) {
    return (os.wSuiteMask & suites) == suites;
}

struct Architecture {
    winapi::WORD number;
    std::uint32_t code;
};
constexpr Architecture kMachines[] = {{winapi::IMAGE_FILE_MACHINE_I386, kX86},
                                      {winapi::IMAGE_FILE_MACHINE_AMD64, kX64},
                                      {winapi::IMAGE_FILE_MACHINE_IA64, kIa64},
                                      {winapi::IMAGE_FILE_MACHINE_ARM, kArm},
                                      {winapi::IMAGE_FILE_MACHINE_ARM64, kArm64}};
constexpr Architecture kProcessors[] = {{winapi::PROCESSOR_ARCHITECTURE_INTEL, kX86},
                                        {winapi::PROCESSOR_ARCHITECTURE_AMD64, kX64},
                                        {winapi::PROCESSOR_ARCHITECTURE_IA64, kIa64},
                                        {winapi::PROCESSOR_ARCHITECTURE_ARM, kArm},
                                        {winapi::PROCESSOR_ARCHITECTURE_ARM64, kArm64}};

std::uint32_t Find(std::span<const Architecture> table, winapi::WORD number) {
    for (const Architecture& known : table)
        if (known.number == number) return known.code;
    return kOtherArchitecture;
}

result_t GetProductInfoType(const OSVERSIONINFOEXW& os, std::uint32_t& type) {
    const auto ask = winapi::GetExport<decltype(winapi::GetProductInfo)>(u"kernel32.dll", "GetProductInfo");
    if (!ask) return windows::ResultCodeFromLastError();
    winapi::DWORD found = 0;
    if (!ask(os.dwMajorVersion, os.dwMinorVersion, os.wServicePackMajor, os.wServicePackMinor, &found))
        return eUnspecifiedError;
    type = found;
    return sOk;
}

std::u16string_view ArchitectureName(std::uint32_t architecture) {
    constexpr std::u16string_view kNames[] = {u"x86", u"x64", u"ia64", u"arm", u"arm64"};
    return architecture < std::size(kNames) ? kNames[architecture] : std::u16string_view();
}

result_t ReadVersionValue(std::u16string_view name, string16_t& text) {
    windows::RegKey key;
    const result_t opened =
        key.Open(winapi::HKEY_LOCAL_MACHINE, u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion",
                 winapi::KEY_QUERY_VALUE | winapi::KEY_WOW64_64KEY);
    if (Failed(opened)) return opened;
    return windows::ResultCodeFromSystemError(
        static_cast<std::uint32_t>(windows::QueryRegistryValue(key.get(), name, text)));
}

result_t GetWindowsEditionId(string16_t& edition) {
    string16_t id, product;
    result_t result = ReadVersionValue(u"EditionID", id);
    if (Succeeded(result) && id == u"ServerRdsh") {
        result = ReadVersionValue(u"ProductName", product);
        if (product.find(kMultiSession) != product.npos) id = kMultiSession;
    }
    if (Succeeded(result)) edition = std::move(id);
    return result;
}

string16_t Number(std::uint32_t major, std::uint32_t minor) {
    return ToString16(major) + u'.' + ToString16(minor);
}

// Only for version 10.0.
string16_t NameOfBuild(std::uint32_t build, bool client) {
    if (client) return build < 22000 ? u"10" : u"11";
    return build < 17623 ? u"2016" : build < 20292 ? u"2019" : build < 25951 ? u"2022" : u"2025";
}

string16_t NameOfVersion52(const OSVERSIONINFOEXW& os) {
    if (os.wProductType == kWorkstation) {
        constexpr winapi::DWORD kX64Processor = 8664;
        const winapi::SYSTEM_INFO native = system::GetNativeSystemInfo();
        const bool x64 = native.wProcessorArchitecture == winapi::PROCESSOR_ARCHITECTURE_AMD64 ||
                         native.dwProcessorType == kX64Processor;
        return x64 ? u"Windows XP Professional x64 Edition" : u"Unknown";
    }
    if (winapi::GetSystemMetrics(winapi::SM_SERVERR2)) return u"Windows Server 2003 R2";
    return HasAll(os, kHomeServer) ? u"Windows Home Server" : u"Windows Server 2003";
}

string16_t ProductNameOf(const OSVERSIONINFOEXW& os) {
    constexpr struct {
        winapi::DWORD major, minor;
        const char16_t *client, *server;
    } kNames[] = {
        {5, 0, u"Windows 2000", u"Windows 2000"},         {5, 1, u"Windows XP", u"Windows XP"},
        {6, 0, u"Windows Vista", u"Windows Server 2008"}, {6, 1, u"Windows 7", u"Windows Server 2008 R2"},
        {6, 2, u"Windows 8", u"Windows Server 2012"},     {6, 3, u"Windows 8.1", u"Windows Server 2012 R2"},
    };
    const bool client = os.wProductType == kWorkstation;
    const auto is = [&](winapi::DWORD major, winapi::DWORD minor) {
        return os.dwMajorVersion == major && os.dwMinorVersion == minor;
    };
    if (os.dwMajorVersion == 4) return u"Windows NT 4.0";
    if (is(5, 2)) return NameOfVersion52(os);
    if (is(10, 0)) return (client ? u"Windows " : u"Windows Server ") + NameOfBuild(os.dwBuildNumber, client);
    for (const auto& known : kNames)
        if (is(known.major, known.minor)) return client ? known.client : known.server;
    return u"Unknown";
}

string16_t GetWindowsVersionName(const OSVERSIONINFOEXW& os) {
    const bool client = os.wProductType == kWorkstation;
    const auto name = [&](const char16_t* ofClient, const char16_t* ofServer) {
        return string16_t(client ? ofClient : ofServer);
    };
    if (os.dwMajorVersion == 3) return u"NT 3.51";
    if (os.dwMajorVersion == 4) return u"NT 4.0";
    switch ((os.dwMajorVersion << 8) | os.dwMinorVersion) {
        case 0x0500:
            return u"2000";
        case 0x0501:
            return u"XP";
        case 0x0502:
            if (!client && (os.wSuiteMask & kHomeServer)) return {};
            return name(u"XP", winapi::GetSystemMetrics(winapi::SM_SERVERR2) ? u"2003 R2" : u"2003");
        case 0x0600:
            return name(u"Vista", u"2008");
        case 0x0601:
            return name(u"7", HasAll(os, kSmallBusiness | kSmallBusinessRestricted) ? u"2011" : u"2008 R2");
        case 0x0602:
            return name(u"8", u"2012");
        case 0x0603:
            return name(u"8.1", u"2012 R2");
        case 0x0A00:
            return NameOfBuild(os.dwBuildNumber, client || IsEnterpriseMultiSession());
        default:
            return Number(os.dwMajorVersion, os.dwMinorVersion);
    }
}

string16_t ClientEdition(const OSVERSIONINFOEXW& os) {
    if (os.dwMajorVersion < 5) return u"Workstation";
    if (os.dwMajorVersion == 5) {
        if (HasAll(os, kPersonal)) return u"Home Edition";
        if (HasAll(os, kEmbedded)) return u"Embedded";
        if (winapi::GetSystemMetrics(winapi::SM_MEDIACENTER)) return u"Media Center Edition";
        if (winapi::GetSystemMetrics(winapi::SM_STARTER)) return u"Starter Edition";
        if (winapi::GetSystemMetrics(winapi::SM_TABLETPC)) return u"Tablet PC Edition";
        return u"Professional";
    }
    if (os.dwMajorVersion > 6) return {};
    if (HasAll(os, kPersonal)) return u"Home";
    std::uint32_t type = 0;
    if (Failed(GetProductInfoType(os, type))) return {};
    return type == 1 ? u"Ultimate" : type == 4 ? u"Enterprise" : u"";
}

struct Suite {
    std::uint16_t mask;
    const char16_t* edition;
};

string16_t ServerEdition(const OSVERSIONINFOEXW& os) {
    constexpr Suite kWindows2000[] = {{kDatacenter, u"Datacenter Server"},
                                      {kEnterprise, u"Advanced Server"},
                                      {kBlade, u"Web Server"},
                                      {0, u"Standard Server"}};
    constexpr Suite kLater[] = {{kHomeServer, u"Home Server"},
                                {kStorageServer, u"Storage Server"},
                                {kEnterprise, u"Server Enterprise Edition"},
                                {kDatacenter, u"Server Datacenter Edition"},
                                {kBlade, u"Server  Web Edition"},
                                {kComputeServer, u"Server Compute Cluster Edition"},
                                {kSmallBusiness | kSmallBusinessRestricted, u"Small Business Server"},
                                {0, u"Server Standard Edition"}};
    if (os.dwMajorVersion < 5) return HasAll(os, kEnterprise) ? u"ServerEnterprise Edition" : u"Server";
    const bool is2000 = os.dwMajorVersion == 5 && os.dwMinorVersion == 0;
    const Suite* suite = is2000 ? kWindows2000 : kLater;
    while (!HasAll(os, suite->mask)) ++suite;
    return suite->edition;
}

string16_t GetWindowsEditionName(const OSVERSIONINFOEXW& os) {
    const bool server = os.wProductType == kDomainController || os.wProductType == kServer;
    if (os.dwMajorVersion >= 10) {
        string16_t edition;
        return Succeeded(GetWindowsEditionId(edition)) || !server ? edition : string16_t(u"Server");
    }
    if (os.wProductType == kWorkstation) return ClientEdition(os);
    if (!server) return {};
    return ServerEdition(os) + (os.wProductType == kDomainController ? u"Domain Controller" : u"");
}

result_t ReadOsInfo(OsInfo& info) {
    OSVERSIONINFOEXW os;
    system::OsVersion version;
    result_t result = system::GetOsVersion(os);
    if (Succeeded(result)) result = system::GetOsVersion(version);
    if (Succeeded(result)) result = GetNativeArchitecture(info.architecture);
    if (Failed(result)) return result;
    info.major = version.major;
    info.minor = version.minor;
    info.build = version.build;
    info.servicePackMajor = version.servicePack;
    info.updateBuildRevision = version.revision;
    info.isServer = os.wProductType != kWorkstation;
    std::ignore = GetProductInfoType(os, info.productType);
    return sOk;
}

bool IsServerEdition() {
    OsInfo info;
    return Succeeded(GetOsInfo(info)) && info.isServer;
}

}  // namespace

result_t GetOsInfo(OsInfo& info) {
    static winapi::PerProcess<OsInfo> gathered;
    // Throw on failure, so that nothing is cached and the next call tries again.
    return Guarded(SilentTracer(), [&] {
        info = gathered.Get([] {
            OsInfo found;
            Check(ReadOsInfo(found));
            return found;
        });
    });
}

result_t GetOSProductNameEx(OsProductName& name) {
    OSVERSIONINFOEXW os;
    const result_t result = system::GetOsVersion(os);
    if (Failed(result)) return result;
    name = {.vendor = u"Microsoft", .name = u"Windows"};
    if (os.dwPlatformId != kWindowsNt) {
        name.version = u"Unsupported";
        return sOk;
    }
    name.version = GetWindowsVersionName(os);
    const std::uint32_t major = os.dwMajorVersion;
    if ((major >= 3 && major <= 6) || major == 10) name.edition = GetWindowsEditionName(os);

    std::uint32_t architecture;
    const result_t known = GetNativeArchitecture(architecture);
    if (Failed(known)) return known;
    name.platform = ArchitectureName(architecture);
    if (os.wServicePackMajor) {
        name.servicePack = u"Service Pack " + ToString16(os.wServicePackMajor);
        if (os.wServicePackMinor) name.servicePack += u'.' + ToString16(os.wServicePackMinor);
    }
    return sOk;
}

result_t GetNativeArchitecture(std::uint32_t& architecture) {
    winapi::HMODULE kernel;
    const result_t found = windows::GetModuleHandle(u"kernel32.dll", kernel);
    if (Failed(found)) return found;
    decltype(winapi::IsWow64Process2)* isWow64Process2;
    if (Failed(windows::GetModuleSymbol(kernel, "IsWow64Process2", isWow64Process2))) {
        architecture = Find(kProcessors, system::GetNativeSystemInfo().wProcessorArchitecture);
        return sOk;
    }
    winapi::WORD process, native;
    if (!isWow64Process2(winapi::INVALID_HANDLE_VALUE, &process, &native))
        return windows::ResultCodeFromLastError();
    architecture = Find(kMachines, native);
    return sOk;
}

bool IsEnterpriseMultiSession() {
    string16_t edition;
    return Succeeded(GetWindowsEditionId(edition)) && edition == kMultiSession;
}

result_t GetWindowsProductName(string16_t& name) {
    OSVERSIONINFOEXW os;
    const result_t result = system::GetOsVersion(os);
    if (Succeeded(result)) name = ProductNameOf(os);
    return result;
}

result_t GetOsDescription(string16_t& text) {
    string16_t name;
    system::OsVersion os;
    result_t result = GetWindowsProductName(name);
    if (Succeeded(result)) result = system::GetOsVersion(os);
    if (Failed(result)) return result;
    text = u"Microsoft " + name + u" " + ToString16(os.major) + u"." + ToString16(os.minor) + u"." +
           ToString16(os.build) + u" Service Pack " + ToString16(os.servicePack) + u" Build " +
           ToString16(os.build);
    return sOk;
}

InstallationType GetInstallationType() {
    static winapi::PerProcess<InstallationType> type;
    return type.Get([] {
        string16_t text;
        if (Failed(ReadVersionValue(u"InstallationType", text)) || text.empty())
            return InstallationType::Absent;
        return text == u"Client"        ? InstallationType::Client
               : text == u"Server"      ? InstallationType::Server
               : text == u"Server Core" ? InstallationType::ServerCore
                                        : InstallationType::Other;
    });
}

bool IsServerInstalledAsClient() {
    static winapi::PerProcess<bool> answer;
    return answer.Get([] { return IsServerEdition() && GetInstallationType() == InstallationType::Client; });
}

bool IsServerSystem() {
    static winapi::PerProcess<bool> answer;
    return answer.Get([] { return IsServerEdition() && !IsServerInstalledAsClient(); });
}

}  // namespace tuva::sys_info
