// The hold on a request whose answer comes to a callback. Releasing it cancels nothing.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IAsyncController : IObject {
    static constexpr InterfaceId kIid{0xEF80CE2C};
    // Until the callback has returned, or the request was cancelled.
    virtual result_t Wait() = 0;
    virtual result_t WaitFor(std::uint32_t milliseconds) = 0;  // 1: timed out
    // The callback isn't called afterwards. Waits for a call that is under way, unless it is that one which
    // asks.
    virtual result_t Cancel() = 0;
};

}  // namespace tuva
