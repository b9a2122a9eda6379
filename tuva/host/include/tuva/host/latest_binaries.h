// Tells whether the service runs the binaries that are on disk.
#pragma once

#include "tuva/object.h"

namespace qmxmain {

// Optional service.
struct IServiceUsingLatestBinaries : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x011B415E};
    virtual void OnServiceUsingLatestBinaries() = 0;
    virtual void OnBinariesUpdated() = 0;
    virtual bool IsNotUsingLatestBinaries() = 0;
};

}  // namespace qmxmain
