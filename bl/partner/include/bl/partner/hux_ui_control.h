// Opens windows of the partner suite.
#pragma once

#include "tuva/object.h"

namespace vesp {

struct IHuxUiControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD443DCE9};
    // If the suite isn't connected and its service is stopped, starts the service, which can take two
    // minutes, and waits up to 90 seconds for the connection. Returns 0x80000063 if there is no connection
    // then.
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
};

}  // namespace vesp
