// Events for all answers that the agreements manager registers, including revocations of other versions.
#pragma once

#include <span>

#include "bl/agreements/agreements_manager.h"
#include "tuva/events.h"

namespace licensing::agreements {

struct IAcceptanceFactChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFFCC79A5};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xF501F231};
    // Called for one fact at a time, not always on the thread that registered it.
    virtual tuva::result_t OnAcceptanceFactChanged(const AgreementAcceptanceFact& fact) = 0;
};

// Unsubscribe returns 1 if a call to the sink is running.
struct IAgreementChangedEventsSubscription : tuva::ISubscriptionTo<IAcceptanceFactChangedEvent> {
    // Waits for that call, unless called from it.
    virtual tuva::result_t UnsubscribeAndWait(IAcceptanceFactChangedEvent* sink) = 0;
};

// The manager's interface to the same object.
struct IAcceptanceFactEventQueue : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE71C484B};
    virtual tuva::result_t Push(std::span<const AgreementAcceptanceFact> facts) = 0;
    // Returns immediately if a delivery is running, which then includes the new facts.
    virtual tuva::result_t Dispatch() = 0;
};

}  // namespace licensing::agreements
