// When a connection that shall come by itself is tried again after a failure.
#pragma once

#include <algorithm>

#include "bl/core/logic_timer.h"
#include "bl/vpn/connection_types.h"

namespace vesp {

// Such a failure passes. The last one also means that the provider is disabled.
constexpr bool IsTriedAgain(ConnectionStateReason reason) {
    return reason == ConnectionStateReason::NetworkError || reason == ConnectionStateReason::ServiceError ||
           reason == ConnectionStateReason::UnsupportedNetworkError;
}

// After 1, 2, 4 ... 60 minutes. Like the timer it is the last member of a logic, which closes it.
class ConnectionRetry {
public:
    ConnectionRetry(tuva::ITimer& timer, std::weak_ptr<product_platform::LogicBase> owner,
                    std::function<void()> retry)
        : timer_(timer, std::move(owner), std::move(retry)) {}

    // Of the connection's events, one after the other.
    void Follow(const ConnectionInfo& now) {
        if (IsConnected(now.state)) timer_.Cancel();
        if (!IsDisconnected(now.state) || !IsTriedAgain(now.stateReason)) return;
        minutes_ = now.isRepeated ? std::min(2 * minutes_, 60u) : 1;
        timer_.Set(minutes_ * 60'000);
    }
    void Cancel() { timer_.Cancel(); }
    void Close() { timer_.Close(); }

private:
    std::uint32_t minutes_ = 1;
    product_platform::LogicTimer timer_;
};

}  // namespace vesp
