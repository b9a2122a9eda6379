// Opens windows of the partner suite.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IHuxUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD443DCE9};
    // Starts the suite's service if it is stopped, and then waits for the connection. This can take several
    // minutes. Returns 0x80000063 without a connection.
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
};

}  // namespace vesp
