// What became of the host's secure storage at this start.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct ICryptoHelperProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2386B4BE};
    // Settings that were saved before a refresh of Windows have come back.
    virtual bool IsRefreshRestoreDone() = 0;
};

}  // namespace product_platform
