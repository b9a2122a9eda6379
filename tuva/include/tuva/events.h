// Event sources: a sink interface, and one to subscribe with.
#pragma once

#include "tuva/object.h"

namespace tuva {

// The source holds one reference a sink. Unsubscribing an unknown sink gives 0x8000004C, null 0x80000046.
template <class Sink, InterfaceId Id>
struct ISubscription : IObject {
    static constexpr InterfaceId kIid = Id;
    using SinkInterface = Sink;

    virtual result_t Subscribe(Sink* sink) = 0;
    virtual result_t Unsubscribe(Sink* sink) = 0;
};

constexpr InterfaceId operator^(InterfaceId id, std::uint32_t bits) {
    return InterfaceId{static_cast<std::uint32_t>(id) ^ bits};
}

// Events of the host name the id to subscribe with themselves. Those of the module's logics derive it, and
// the id under which the firing logic finds its subscribers.
inline constexpr std::uint32_t kSubscriptionBits = 0x7C33C70A;
inline constexpr std::uint32_t kFiringBits = 0x9BE8FE34;

template <class Sink>
constexpr InterfaceId SubscriptionIid() {
    if constexpr (requires { Sink::kSubscriptionIid; }) {
        return Sink::kSubscriptionIid;
    } else {
        return Sink::kIid ^ kSubscriptionBits;
    }
}
template <class Sink>
inline constexpr InterfaceId kFiringIid = Sink::kIid ^ kFiringBits;

template <class Sink>
using ISubscriptionTo = ISubscription<Sink, SubscriptionIid<Sink>()>;

}  // namespace tuva
