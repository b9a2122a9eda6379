#pragma once

#include <mutex>

#include "winapi/machine.h"
#include "winapi/system.h"

namespace winapi {

// The facts that a test may change before anybody asks.
class SystemFacts {
public:
    OSVERSIONINFOEXW Version() const;
    void SetVersion(DWORD major, DWORD minor, DWORD build, WORD servicePack = 0);
    void SetProductType(BYTE type);

private:
    mutable std::mutex mutex_;
    OSVERSIONINFOEXW version_{.dwOSVersionInfoSize = sizeof(OSVERSIONINFOEXW),
                              .dwMajorVersion = 10,
                              .dwBuildNumber = 19045,
                              .dwPlatformId = 2,
                              .wSuiteMask = 0x100,
                              .wProductType = 1};
};

}  // namespace winapi
