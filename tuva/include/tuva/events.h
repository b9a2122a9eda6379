// Event sources of the host: a sink interface, and one to subscribe with.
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

}  // namespace tuva
