// A service for subscribing to an event that the host fires.
#pragma once

#include "tuva/event_list.h"

namespace host {

template <class Sink>
class Events final : public tuva::Implements<tuva::EventSource<tuva::ISubscriptionTo<Sink>>> {
public:
    using tuva::EventSource<tuva::ISubscriptionTo<Sink>>::Fire;
};

}  // namespace host
