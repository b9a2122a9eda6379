// A refresh of Windows takes the product's settings away; some are saved beforehand and come back.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct IRestoreAfterWindowsRefresh : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAE37BA11};
    virtual tuva::result_t Restore() = 0;  // 1: there was nothing to restore
};

}  // namespace product_platform
