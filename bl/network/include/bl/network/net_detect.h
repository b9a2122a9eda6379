// Detects whether the machine has a network and whether the Internet is available.
#pragma once

#include <functional>

#include "tuva/events.h"
#include "tuva/vector.h"

inline constexpr char16_t kNetDetectorThread[] = u"NetDetector";  // set with SetThreadDescription

enum class NetDetectStatus : std::uint32_t {
    Unspecified = 0,
    InternetLost = 1,
    InternetDetected = 2,
    NetworkLost = 3,
    NetworkDetected = 4,
};

struct INetDetectEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBC4E6511};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x23EA2058};
    virtual tuva::result_t OnNetDetectStatusChanged(NetDetectStatus status) = 0;
};

// Detection runs while there are subscriptions. They are counted for each type.
struct INetDetect : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8746B7E7};
    static constexpr std::uint32_t kNetwork = 0;  // or any value except kInternet
    static constexpr std::uint32_t kInternet = 1;

    virtual tuva::result_t Subscribe(std::uint32_t type) = 0;
    virtual tuva::result_t Unsubscribe(std::uint32_t type) = 0;
    virtual tuva::result_t IsInetAvailable() = 0;  // returns sFalse if not
};

// For the older framework's only subscriber. A second one waits until the first has unsubscribed.
struct IOstrelNetDetectSubscription : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x83431C6E};
    virtual tuva::result_t Subscribe(INetDetectEvents* sink) = 0;
    virtual tuva::result_t Unsubscribe() = 0;
};

// Detectors also implement this. The callback runs on their thread and must be fast.
struct INetDetectNotifier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5FAD74D8};
    virtual tuva::result_t SetNotifyCallback(std::function<void(NetDetectStatus)> callback) = 0;
};

// Replaces the product's own detector.
struct INetDetectOverride : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x43BBBB06};
    virtual tuva::result_t SetNetDetect(INetDetect* detector) = 0;
};

struct ProxyQuery {
    tuva::string8_t target;   // a URL
    tuva::string8_t address;  // empty for a direct connection
    std::uint32_t port = 0;
};

// Used on the detector's thread, and by IsInetAvailable on the caller's thread.
struct INetDetectSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1E06790E};
    virtual void GetProxy(ProxyQuery& query) = 0;
    virtual void GetPingUrls(tuva::vector_t<tuva::string8_t>& urls) = 0;  // in the order in which to try them
    virtual void ImpersonateForDetection() = 0;                           // the thread keeps the identity
};
