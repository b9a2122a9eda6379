#pragma once

#include <curl/curl.h>

#include <atomic>
#include <memory>
#include <optional>

#include "winapi/machine/clock.h"

namespace host::http {

// Lets a request sleep until a socket is ready, `Wake` is called, or the machine's clock reaches a deadline.
// Owns the request's connections.
class Waiter {
public:
    using Uptime = winapi::Ticks100ns;
    static constexpr Uptime kNever = Uptime::max();
    static Uptime DeadlineIn(std::uint32_t milliseconds);  // 0: never

    Waiter();

    CURLM* multi() const { return multi_.get(); }

    // Both throw 0x80000051 after `Cancel`, and 0x80000221 at the deadline.
    void Check(Uptime deadline) const;
    void Wait(Uptime deadline) const;

    // Thread-safe.
    void Wake() const { curl_multi_wakeup(multi()); }
    void Cancel() { cancelled_ = true, Wake(); }

private:
    const std::shared_ptr<CURLM> multi_;
    const std::shared_ptr<void> jumps_;  // subscription to clock jumps
    std::atomic<bool> cancelled_ = false;
};

}  // namespace host::http
