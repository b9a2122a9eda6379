// Protection that the partner suite offers, too. Other versions of the suite may return other values.
#pragma once

#include "tuva/events.h"

namespace vesp {

enum class HuxAntiBannerState : std::uint32_t { Unsupported = 0, Disabled = 1, Enabled = 2 };
enum class HuxAntiTrackingState : std::uint32_t { Unsupported = 0, Disabled = 1, Monitor = 2, Block = 3 };

// The suite calls both on its own threads.
struct IHuxAntiBannerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0F4FDCD0};
    virtual tuva::result_t OnAntiBannerStateChanged() = 0;
};
struct IHuxAntiTrackingEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2E5E18AF};
    virtual tuva::result_t OnAntiTrackingStateChanged() = 0;
};

using IHuxAntiBannerSubscription = tuva::ISubscriptionTo<IHuxAntiBannerEvents>;
using IHuxAntiTrackingSubscription = tuva::ISubscriptionTo<IHuxAntiTrackingEvents>;

}  // namespace vesp
