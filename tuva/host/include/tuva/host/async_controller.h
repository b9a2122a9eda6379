// Controls a request that reports to a callback. Releasing the controller doesn't cancel the request.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IAsyncController : IObject {
    static constexpr InterfaceId kIid{0xEF80CE2C};
    // Returns after the callback has returned or the request was canceled.
    virtual result_t Wait() = 0;
    virtual result_t WaitFor(std::uint32_t milliseconds) = 0;  // 1: timed out
    // Prevents further calls of the callback. Waits for a running call, unless called from it.
    virtual result_t Cancel() = 0;
};

}  // namespace tuva
