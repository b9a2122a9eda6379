// States of the network and the Internet. Both count as unavailable until the first detection, after the
// delayed start.
#pragma once

#include "tuva/events.h"

enum class NetworkState : std::uint32_t { Connected = 1, NotConnected = 2 };
enum class InternetState : std::uint32_t { Available = 1, NotAvailable = 2 };

struct IInternetStateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDDB75E2C};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x0566E95E};
    virtual tuva::result_t OnInternetStateChanged(InternetState state) = 0;
};

namespace network_state_provider {

struct INetworkStateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8BD2B7EC};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x3F3C5BA4};
    virtual tuva::result_t OnNetworkStateChanged(NetworkState state) = 0;
};

}  // namespace network_state_provider

struct INetworkStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCA9352DE};
    virtual tuva::result_t GetNetworkState(NetworkState& state) = 0;
    virtual tuva::result_t GetInternetState(InternetState& state) = 0;
};

struct INetworkAvailability : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCA470C09};
    virtual tuva::result_t IsNetworkAvailable(std::uint32_t& available) = 0;  // 1 or 0
};

// Notified only when a network becomes available.
struct INetworkStatusSink : tuva::IObject {
    virtual tuva::result_t OnNetworkStatusChanged(std::uint32_t available) = 0;
};
struct INetworkStatusProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD06A8243};
    virtual tuva::result_t Subscribe(INetworkStatusSink* sink) = 0;
    virtual tuva::result_t Unsubscribe(INetworkStatusSink* sink) = 0;  // returns 1 if a call is still running
    virtual tuva::result_t UnsubscribeAndWait(INetworkStatusSink* sink) = 0;
};
