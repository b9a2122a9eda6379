#include "winapi/system.h"

#include <tuple>

#include "kernel.h"

namespace winapi {

OSVERSIONINFOEXW SystemFacts::Version() const {
    std::scoped_lock lock(mutex_);
    return version_;
}

void SystemFacts::SetVersion(DWORD major, DWORD minor, DWORD build, WORD servicePack) {
    std::scoped_lock lock(mutex_);
    version_.dwMajorVersion = major;
    version_.dwMinorVersion = minor;
    version_.dwBuildNumber = build;
    version_.wServicePackMajor = servicePack;
}

void SystemFacts::SetProductType(BYTE type) {
    std::scoped_lock lock(mutex_);
    version_.wProductType = type;
}

NTSTATUS RtlGetVersion(OSVERSIONINFOEXW* version) {
    constexpr auto kInvalidParameter = static_cast<NTSTATUS>(0xC000000D);
    if (Enter(__func__)) return kInvalidParameter;
    if (version->dwOSVersionInfoSize != sizeof(OSVERSIONINFOEXW)) return kInvalidParameter;
    *version = Parts().facts.Version();
    return 0;
}

ULONGLONG VerSetConditionMask(ULONGLONG mask, DWORD type, BYTE condition) {
    for (int bit = 0; bit < 8; ++bit)
        if (type & (1u << bit)) mask |= ULONGLONG{condition} << (3 * bit);
    return mask;
}

BOOL VerifyVersionInfoW(const OSVERSIONINFOEXW* wanted, DWORD types, ULONGLONG conditions) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (conditions != VerSetConditionMask(0, types, VER_GREATER_EQUAL)) return Fail(ERROR_INVALID_PARAMETER);
    const OSVERSIONINFOEXW version = Parts().facts.Version();
    // The parts that are asked for compare together, from the most important down.
    const auto key = [&](const OSVERSIONINFOEXW& v) {
        return std::tuple(types & VER_MAJORVERSION ? v.dwMajorVersion : 0,
                          types & VER_MINORVERSION ? v.dwMinorVersion : 0,
                          types & VER_BUILDNUMBER ? v.dwBuildNumber : 0,
                          types & VER_SERVICEPACKMAJOR ? v.wServicePackMajor : 0);
    };
    return key(version) >= key(*wanted) ? TRUE : Fail(ERROR_OLD_WIN_VERSION);
}

}  // namespace winapi
