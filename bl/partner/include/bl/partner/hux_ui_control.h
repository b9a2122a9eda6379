// Opens windows of the partner suite.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IHuxUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD443DCE9};
    // Starts the suite if necessary, and waits up to 90 seconds. Returns 0x80000063 if that fails.
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
};

}  // namespace vesp
