// Whether the machine has a network, and whether it reaches the Internet.
#pragma once

#include "tuva/events.h"

enum class NetDetectStatus : std::uint32_t {
    Unspecified = 0,
    InternetLost = 1,
    InternetDetected = 2,
    NetworkLost = 3,
    NetworkDetected = 4,
};

struct INetDetectEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBC4E6511};
    virtual tuva::result_t OnNetDetectStatusChanged(NetDetectStatus status) = 0;
};

// Detection runs while somebody has subscribed. Every call counts.
struct INetDetect : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8746B7E7};
    static constexpr std::uint32_t kNetwork = 0;  // any other number than the next
    static constexpr std::uint32_t kInternet = 1;

    virtual tuva::result_t Subscribe(std::uint32_t type) = 0;
    virtual tuva::result_t Unsubscribe(std::uint32_t type) = 0;
    virtual tuva::result_t IsInetAvailable() = 0;  // sFalse: no
};

// For the older framework's one subscriber. A second one waits until the first has unsubscribed.
struct IOstrelNetDetectSubscription : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x83431C6E};
    virtual tuva::result_t Subscribe(INetDetectEvents* sink) = 0;
    virtual tuva::result_t Unsubscribe() = 0;
};
