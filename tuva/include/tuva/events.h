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

// There are two kinds of events. Most have a hub: the container of the logics keeps the subscribers for
// whoever fires them, and creates the logics that wait for the first one. Their ids, to subscribe and to
// fire, derive from their own. Those that name a kSubscriptionIid have a source, of the host or a logic, that
// keeps its subscribers itself and creates nobody.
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
