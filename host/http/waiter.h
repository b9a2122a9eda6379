#pragma once

#include <curl/curl.h>

#include <atomic>
#include <memory>
#include <optional>

#include "winapi/machine/clock.h"

namespace host::http {

// The one place where a request sleeps: until a socket is ready, somebody wakes it, or the machine's clock
// reaches a deadline. It also owns the request's connections.
class Waiter {
public:
    using Uptime = winapi::Ticks100ns;
    static constexpr Uptime kNever = Uptime::max();
    static Uptime DeadlineIn(std::uint32_t milliseconds);  // 0: never

    Waiter();

    CURLM* multi() const { return multi_.get(); }

    // Both throw 0x80000051 once it is cancelled, and 0x80000221 at the deadline.
    void Check(Uptime deadline) const;
    void Wait(Uptime deadline) const;

    // Any thread.
    void Wake() const { curl_multi_wakeup(multi()); }
    void Cancel() { cancelled_ = true, Wake(); }

private:
    const std::shared_ptr<CURLM> multi_;
    const std::shared_ptr<void> jumps_;  // of the clock
    std::atomic<bool> cancelled_ = false;
};

}  // namespace host::http
