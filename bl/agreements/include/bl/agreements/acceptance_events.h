// Every answer that the agreements manager registers, whoever gave it: also the older versions that an
// acceptance revokes.
#pragma once

#include <span>

#include "bl/agreements/agreements_manager.h"
#include "tuva/events.h"

namespace licensing::agreements {

struct IAcceptanceFactChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFFCC79A5};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xF501F231};
    // One fact at a time, but not always on the thread that registered it.
    virtual tuva::result_t OnAcceptanceFactChanged(const AgreementAcceptanceFact& fact) = 0;
};

// Unsubscribe answers 1 while a call of the sink has not returned.
struct IAgreementChangedEventsSubscription : tuva::ISubscriptionTo<IAcceptanceFactChangedEvent> {
    // Waits for that call, unless it is the one that asks.
    virtual tuva::result_t UnsubscribeAndWait(IAcceptanceFactChangedEvent* sink) = 0;
};

// The manager's side of the same object.
struct IAcceptanceFactEventQueue : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE71C484B};
    virtual tuva::result_t Push(std::span<const AgreementAcceptanceFact> facts) = 0;
    // Returns at once when a delivery is under way: that one takes what was pushed.
    virtual tuva::result_t Dispatch() = 0;
};

}  // namespace licensing::agreements
