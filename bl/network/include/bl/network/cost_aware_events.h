// Reports whether the connection is paid by volume.
#pragma once

#include "bl/network/cost_aware_networking.h"

namespace product_platform {

// Also fired when the user changes whether to limit paid traffic.
struct ICostAwareNetworkingEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x72BCE55B};
    virtual tuva::result_t OnPaidStatusChanged(PaidStatus status) = 0;
};

}  // namespace product_platform
