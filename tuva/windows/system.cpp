/*
 * Reports facts about the running Windows: version, processor, optional entries of ntdll.dll and
 * elapsed time. Functions that a system may lack are looked up by name at run time, so their
 * absence leads to an error code, a null entry or an older call. Both GetOsVersion overloads copy
 * from one answer held in a static PerProcess object, and the version code and the build check
 * rest on them.
 */
#include "tuva/windows/system.h"

#include "tuva/windows/registry.h"
#include "winapi/machine.h"
#include "winapi/modules.h"
#include "winapi/time.h"

namespace tuva::system {
namespace {

struct VersionAnswer {
    result_t result = sOk;
    winapi::OSVERSIONINFOEXW version{};
    std::uint32_t revision = 0;
};

// KEY_WOW64_64KEY makes a 32-bit process read the 64-bit view of the key, not the redirected one.
result_t OpenVersionKey(windows::RegKey& key) {
    return key.OpenForRead(winapi::HKEY_LOCAL_MACHINE, u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion",
                           winapi::KEY_WOW64_64KEY);
}

VersionAnswer QueryVersion() {
    const auto query =
        winapi::GetExport<winapi::NTSTATUS(winapi::OSVERSIONINFOEXW*)>(u"ntdll.dll", "RtlGetVersion");
    if (!query) return {windows::ResultCodeFromLastError()};
    // RtlGetVersion reads the size to tell which structure it fills, so it must be set before the
    // call.
    VersionAnswer answer{.version = {.dwOSVersionInfoSize = sizeof(winapi::OSVERSIONINFOEXW)}};
    if (query(&answer.version) < 0) return {eUnspecifiedError};
    windows::RegKey key;
    // The revision is optional: if the key cannot be opened, it stays 0 and the answer still
    // succeeds.
    if (Succeeded(OpenVersionKey(key))) windows::QueryRegistryDword(key.get(), u"UBR", answer.revision);
    return answer;
}

VersionAnswer GetVersion() {
    static winapi::PerProcess<VersionAnswer> answer;
    return answer.Get(QueryVersion);
}

}  // namespace

Entries OptionalEntries() {
    // Exceptions use this function, and can be thrown while no machine exists.
    if (!winapi::Machine::Exists()) return {};
    static winapi::PerProcess<Entries> entries;
    return entries.Get([] {
        const winapi::HMODULE ntdll = winapi::GetModuleHandleW(u"ntdll.dll");
        const auto find = [&](auto& entry, const char* name) {
            entry = reinterpret_cast<std::remove_reference_t<decltype(entry)>>(
                winapi::GetProcAddress(ntdll, name));
        };
        Entries found;
        find(found.RtlCaptureStackBackTrace, "RtlCaptureStackBackTrace");
        find(found.RtlNtStatusToDosError, "RtlNtStatusToDosError");
        find(found.RtlAdjustPrivilege, "RtlAdjustPrivilege");
        find(found.NtSetInformationFile, "NtSetInformationFile");
        return found;
    });
}

result_t GetOsVersion(OsVersion& version) {
    const VersionAnswer answer = GetVersion();
    const winapi::OSVERSIONINFOEXW& found = answer.version;
    if (Succeeded(answer.result))
        version = {found.dwMajorVersion, found.dwMinorVersion, found.dwBuildNumber, found.wServicePackMajor,
                   answer.revision};
    return answer.result;
}

result_t GetOsVersion(winapi::OSVERSIONINFOEXW& version) {
    const VersionAnswer answer = GetVersion();
    if (Succeeded(answer.result)) version = answer.version;
    return answer.result;
}

// Version 6.3 gives 0x0603 and 10.0 gives 0x0A00; a failure gives 0, which compares as older than
// both.
std::uint32_t GetOsVersionCode() {
    OsVersion version;
    return Succeeded(GetOsVersion(version)) ? (version.major << 8) | version.minor : 0;
}

bool IsWindowsBuildAtLeast(std::uint32_t build) {
    constexpr std::uint32_t kWindows10 = 0x0A00;
    OsVersion version;
    return GetOsVersionCode() >= kWindows10 && Succeeded(GetOsVersion(version)) && version.build >= build;
}

std::uint32_t ReadOsUbr() {
    windows::RegKey key;
    std::uint32_t revision = 0;
    return Succeeded(OpenVersionKey(key)) && Succeeded(key.QueryDword(u"UBR", revision)) ? revision : 0;
}

winapi::SYSTEM_INFO GetNativeSystemInfo() {
    const auto native = winapi::GetExport<void(winapi::SYSTEM_INFO*)>(u"kernel32.dll", "GetNativeSystemInfo");
    winapi::SYSTEM_INFO info{};
    // In a 32-bit process on 64-bit Windows, GetSystemInfo describes the emulated processor, so it
    // is just the fallback.
    native ? native(&info) : winapi::GetSystemInfo(&info);
    return info;
}

}  // namespace tuva::system

namespace tuva {

std::uint64_t GetTickCount64() {
    using Function = winapi::ULONGLONG();
    constexpr std::uint64_t kPerMillisecond = 10'000;
    static winapi::PerProcess<Function*> functions;
    const auto count =
        functions.Get([] { return winapi::GetExport<Function>(u"kernel32.dll", "GetTickCount64"); });
    // The conditional takes the 64-bit type of count(), so a 32-bit tick value is widened before
    // the multiplication; 1,500 ms give 15,000,000.
    return (count ? count() : winapi::GetTickCount()) * kPerMillisecond;
}

}  // namespace tuva
