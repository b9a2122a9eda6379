#include "os_statistics.h"

#include "tuva/windows/os_info.h"
#include "tuva/windows/system.h"
#include "winapi/machine.h"
#include "winapi/modules.h"

namespace bl::statistics {
namespace {

using namespace tuva::sys_info;

// Also returns false if the query fails. Keeps the first successful result.
bool IsHvciEnabled() {
    static winapi::PerProcess<bool> enabled;
    const auto ask = [] {
        using namespace winapi;
        constexpr ULONG kHypervisorProtection = 0x400 | 0x1000;
        const auto query =
            GetExport<decltype(NtQuerySystemInformation)>(u"ntdll.dll", "NtQuerySystemInformation");
        SYSTEM_CODEINTEGRITY_INFORMATION information{sizeof information, 0};
        tuva::Check(query &&
                    query(SystemCodeIntegrityInformation, &information, sizeof information, nullptr) >= 0);
        return (information.CodeIntegrityOptions & kHypervisorProtection) != 0;
    };
    try {
        return enabled.Get(ask);
    } catch (const tuva::CheckFailedException&) {
        return false;
    }
}

std::uint8_t ProcessorTypeOf(std::uint32_t architecture) {
    switch (architecture) {
        case kX86:
            return 0;
        case kX64:
            return 1;
        case kIa64:
            return 2;
        case kArm:
            return 4;
        case kArm64:
            return 5;
        default:
            return 3;
    }
}

}  // namespace

OsStatisticInfo BuildOsStatisticInfo() {
    constexpr std::uint32_t kOtherPlatform = 5;
    tuva::system::OsVersion version;
    tuva::Check(tuva::system::GetOsVersion(version));
    OsProductName name;
    tuva::Check(GetOSProductNameEx(name));
    OsInfo os;
    tuva::Check(GetOsInfo(os));
    return {.platformId = std::min(os.family, kOtherPlatform),
            .osMajor = version.major,
            .osMinor = version.minor,
            .build = version.build,
            .servicePack = name.servicePack,
            .edition = name.edition,
            .osProperties = IsHvciEnabled(),
            .processorType = ProcessorTypeOf(os.architecture)};
}

}  // namespace bl::statistics
