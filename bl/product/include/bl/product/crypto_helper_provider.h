// Reports whether this start restored settings after a refresh of Windows.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct ICryptoHelperProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2386B4BE};
    virtual bool IsRefreshRestoreDone() = 0;
};

}  // namespace product_platform
