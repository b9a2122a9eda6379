#pragma once

#include "tuva/object.h"

namespace product_platform {

struct IProcessTerminator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCCA13146};
    // Ends the process and waits for that. 0x8000004C when it can't be opened, 0x80000221 when the time is
    // over.
    virtual tuva::result_t Terminate(std::uint32_t processId, std::uint32_t milliseconds) = 0;
};

}  // namespace product_platform
