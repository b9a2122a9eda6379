#pragma once

#include "tuva/object.h"

namespace product_platform {

struct IProcessTerminator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCCA13146};
    // Terminates the process and waits for its end. Returns 0x8000004C if it can't be opened, and 0x80000221
    // on timeout.
    virtual tuva::result_t Terminate(std::uint32_t processId, std::uint32_t milliseconds) = 0;
};

}  // namespace product_platform
