#pragma once

#include <array>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "winapi/machine.h"
#include "winapi/system.h"

namespace winapi {

struct FactValues {
    OSVERSIONINFOEXW version{.dwOSVersionInfoSize = sizeof(OSVERSIONINFOEXW),
                             .dwMajorVersion = 10,
                             .dwBuildNumber = 19045,
                             .dwPlatformId = 2,
                             .wSuiteMask = 0x100,
                             .wProductType = 1};
    DWORD edition = 48;                                         // as GetProductInfo returns it: Professional
    WORD processorArchitecture = PROCESSOR_ARCHITECTURE_AMD64;  // native architecture
    DWORD processors = 4;
    std::u16string computerName = u"TESTPC";
    std::u16string dnsDomain;       // empty: not in a domain
    std::map<int, int> metrics;     // others are 0
    std::u16string region = u"US";  // empty: none chosen
    DWORD codeIntegrity = 1;        // CODEINTEGRITY_OPTION_...
    ULONG globalFlags = 0;          // FLG_..., for every process

    SYSTEM_POWER_STATUS power{.ACLineStatus = 1, .BatteryFlag = 128, .BatteryLifePercent = 255};
    // Power button, sleep button, lid, S1 to S5, and hibernation file. Only old machines have S1 and S2.
    std::array<BYTE, 76> powerCapabilities{1, 1, 1, 0, 0, 1, 1, 1, 1};

    std::u16string shutdownBlock;  // reason to delay the shutdown, which `Reboot` ignores; empty: none

    std::map<std::pair<DWORD, DWORD>, std::string> firmware;  // by provider and table
    std::optional<std::string> physicalMemory;                // first megabyte; none: can't be opened
    std::map<DWORD, CpuRegisters> cpuid;                      // by leaf, others are 0
    bool answersPortProbe = false;
    bool answersIllegalOpcode = false;
};

class Store;

// System information that Windows functions return. Tests can change it:
//   machine.facts()->computerName = u"OFFICE";
class SystemFacts {
public:
    explicit SystemFacts(Store& store);

    // Holds the lock for its lifetime.
    class Access {
    public:
        explicit Access(SystemFacts& facts) : lock_(facts.mutex_), values_(facts.values_) {}
        FactValues* operator->() const { return &values_; }

    private:
        std::scoped_lock<std::mutex> lock_;
        FactValues& values_;
    };
    Access Lock() { return Access(*this); }
    Access operator->() { return Lock(); }

    void SetVersion(DWORD major, DWORD minor, DWORD build, WORD servicePack = 0);

    // Upgrades Windows at the next reboot. The build is kept between runs. Both throw std::system_error on
    // disk errors.
    void InstallBuild(DWORD build);
    void OnReboot();

private:
    void LoadBuilds();

    Store& store_;
    std::mutex mutex_;
    FactValues values_;
    std::optional<DWORD> nextBuild_;
};

}  // namespace winapi
