// The windows of the partner's suite.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IHuxUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD443DCE9};
    // Starts the suite's service if need be, and then waits up to 90 seconds. 0x80000063: no suite answers.
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
};

}  // namespace vesp
