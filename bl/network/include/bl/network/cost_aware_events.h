// The connection has become a paid one, or a free one.
#pragma once

#include "bl/network/cost_aware_networking.h"

namespace product_platform {

// Comes first after the delayed start, and also when the user changes whether paid traffic is limited.
struct ICostAwareNetworkingEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x72BCE55B};
    virtual tuva::result_t OnPaidStatusChanged(PaidStatus status) = 0;
};

}  // namespace product_platform
