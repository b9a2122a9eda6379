// The partner suite's facade.
#pragma once

#include "bl/partner/hux_protection.h"

namespace vesp {

enum class HuxEvent : std::uint32_t { TolkConnected = 0 };  // the portal connection changed

// Returns the suite's results, 0x80000063 if it has disconnected, or 0x80000042 if its version lacks the
// function. After a failure, GetAntiTrackingState tries an older function, and returns that one's result.
struct IHuxFacade : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2886200A};
    virtual tuva::result_t GetTierInfo(std::uint32_t& tierId, std::uint32_t& featureId) = 0;
    virtual tuva::result_t IsProtectionRunning(bool& running) = 0;
    // Opens a window of the suite.
    virtual tuva::result_t Navigate(std::uint32_t controlId) = 0;
    virtual tuva::result_t GetAntiTrackingState(HuxAntiTrackingState& state) = 0;
    // Never null on success.
    virtual tuva::result_t GetAntiTrackingSubscriptionIface(
        tuva::InterfacePtr<IHuxAntiTrackingSubscription>& subscription) = 0;
    virtual tuva::result_t GetAntiBannerState(HuxAntiBannerState& state) = 0;
    virtual tuva::result_t GetAntiBannerSubscriptionIface(
        tuva::InterfacePtr<IHuxAntiBannerSubscription>& subscription) = 0;
    virtual tuva::result_t NotifyEvent(HuxEvent event) = 0;
};

struct IHuxFacadeProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2B93FDD1};
    // Returns 0x80000063 and null while the suite isn't connected.
    virtual tuva::result_t GetFacade(tuva::InterfacePtr<IHuxFacade>& facade) = 0;
};

}  // namespace vesp
