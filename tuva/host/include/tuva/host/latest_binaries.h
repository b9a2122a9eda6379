// Whether the service runs on the binaries that are on the disk.
#pragma once

#include "tuva/object.h"

namespace qmxmain {

// No host has to serve it.
struct IServiceUsingLatestBinaries : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x011B415E};
    virtual void OnServiceUsingLatestBinaries() = 0;
    virtual void OnBinariesUpdated() = 0;
    virtual bool IsNotUsingLatestBinaries() = 0;
};

}  // namespace qmxmain
