// What the shell extension and the command line ask of the product.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct IShellServiceFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x067D55AC};
    // 0 yes, 0x21A10001 no. A failure is neither.
    virtual tuva::result_t IsPasswordProtected() = 0;
};

}  // namespace product_platform
