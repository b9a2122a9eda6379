// An event that the host fires, as a service to subscribe with.
#pragma once

#include "tuva/event_list.h"

namespace host {

template <class Sink>
class Events final : public tuva::Implements<tuva::EventSource<tuva::ISubscriptionTo<Sink>>> {
public:
    using tuva::EventSource<tuva::ISubscriptionTo<Sink>>::Fire;
};

}  // namespace host
