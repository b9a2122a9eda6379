#pragma once

#include "tuva/object.h"

namespace app_ctrl {

struct IHipsServiceStateController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8B6B23EA};
    // The module enables this if the product starts with Windows.
    virtual tuva::result_t SetOfflineControl(bool enabled) = 0;
};

}  // namespace app_ctrl
