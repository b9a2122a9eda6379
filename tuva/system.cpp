/*
 * Looks up facts about Windows and keeps the answers for each machine: functions of ntdll.dll that
 * may be absent, and the system version. GetOsVersionCode goes through GetOsVersion, which gets
 * its answer from QueryVersion and remembers failures as well as successes.
 */
#include "tuva/system.h"

#include "winapi/machine.h"
#include "winapi/modules.h"
#include "winapi/registry.h"
#include "winapi/system.h"

namespace tuva::system {
namespace {

struct VersionAnswer {
    result_t result = sOk;
    OsVersion version;
};

std::uint32_t ReadRevision() {
    using namespace winapi;
    HKEY key;
    constexpr char16_t kPath[] = u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion";
    // The 64-bit view is named so that a 32-bit process reads the same key.
    if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, kPath, 0, KEY_READ | KEY_WOW64_64KEY, &key) != 0) return 0;
    DWORD revision = 0, type = 0, size = sizeof(revision);
    const LSTATUS error = RegQueryValueExW(key, u"UBR", nullptr, &type, &revision, &size);
    RegCloseKey(key);
    // Anything but a four-byte REG_DWORD counts as revision 0, just like a missing key or value.
    return error == 0 && type == REG_DWORD && size == sizeof(revision) ? revision : 0;
}

VersionAnswer QueryVersion() {
    using namespace winapi;
    const auto query = GetExport<NTSTATUS(OSVERSIONINFOEXW*)>(u"ntdll.dll", "RtlGetVersion");
    if (!query) return {windows::ResultCodeFromLastError()};
    OSVERSIONINFOEXW info{.dwOSVersionInfoSize = sizeof(info)};
    if (query(&info) < 0) return {eUnspecifiedError};
    return {sOk,
            {info.dwMajorVersion, info.dwMinorVersion, info.dwBuildNumber, info.wServicePackMajor,
             ReadRevision()}};
}

}  // namespace

Entries OptionalEntries() {
    // An exception may be thrown where no machine lives.
    if (!winapi::Machine::Exists()) return {};
    static winapi::PerMachine<Entries> entries;
    return entries.Get([] {
        const winapi::HMODULE ntdll = winapi::GetModuleHandleW(u"ntdll.dll");
        const auto find = [&](auto& entry, const char* name) {
            // A missing export leaves a null pointer, so callers must test an entry before they
            // call it.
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
    static winapi::PerMachine<VersionAnswer> answers;
    const VersionAnswer answer = answers.Get(QueryVersion);
    // On failure the caller's version stays untouched.
    if (Succeeded(answer.result)) version = answer.version;
    return answer.result;
}

std::uint32_t GetOsVersionCode() {
    OsVersion version;
    // Version 10.0 gives (10 << 8) | 0 = 0x0A00 and 6.3 gives 0x0603, while 0 means that the
    // version is unknown.
    return Succeeded(GetOsVersion(version)) ? (version.major << 8) | version.minor : 0;
}

}  // namespace tuva::system
