// Interfaces and IDs for subscribing to events and firing them.
#pragma once

#include "tuva/object.h"

namespace tuva {

// A source that fires events holds a reference to each sink. EventSource returns 0x80000046 for null, and
// 0x8000004C if an unknown sink unsubscribes.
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

// Events have a hub or a source. A hub stores the subscribers in the container of the logics. When its event
// is first fired, the container creates the logics that wait for it. The IDs for subscribing and firing are
// derived from the sink's ID. Events with a kSubscriptionIid have a source instead: an object that stores its
// own subscribers and creates no logics.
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
inline constexpr bool kHasHub = SubscriptionIid<Sink>() == (Sink::kIid ^ kSubscriptionBits);

template <class Sink>
using ISubscriptionTo = ISubscription<Sink, SubscriptionIid<Sink>()>;

}  // namespace tuva
