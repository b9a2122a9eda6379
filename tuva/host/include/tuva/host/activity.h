// Events for activity of users and programs on the machine.
#pragma once

#include <string_view>

#include "tuva/events.h"

namespace tuva {

// Kinds 6, 7 and 8 count as activity.
struct IActivityEvent : IObject {
    static constexpr InterfaceId kIid{0x8FEDAEDB};
    static constexpr InterfaceId kSubscriptionIid{0x4E22F6D8};
    virtual result_t OnActivity(std::uint32_t kind, const void* data, std::u16string_view text) = 0;
};
using IActivitySubscription = ISubscriptionTo<IActivityEvent>;

}  // namespace tuva
