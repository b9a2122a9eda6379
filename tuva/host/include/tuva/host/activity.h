// Signs of activity, such as the writing of a dump, which delay the detection of a hang.
#pragma once

#include <string_view>

#include "tuva/events.h"

namespace tuva {

// Only kinds 6 (a dump), 7, and 8 delay the detection.
struct IActivityEvent : IObject {
    static constexpr InterfaceId kIid{0x8FEDAEDB};
    static constexpr InterfaceId kSubscriptionIid{0x4E22F6D8};
    virtual result_t OnActivity(std::uint32_t kind, const void* data, std::u16string_view text) = 0;
};
using IActivitySubscription = ISubscriptionTo<IActivityEvent>;

}  // namespace tuva
