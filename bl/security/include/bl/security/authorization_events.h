// Who logged in to the product, or tried to.
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"

namespace huxwend_common {

struct AuthorizationEvent {
    tuva::string16_t login;
    tuva::result_t result = tuva::sOk;
};

// The module serves one that passes events on to its subscribers. A subscriber that throws ends the process.
struct IAuthorizationEventSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD4A0D10F};
    virtual tuva::result_t OnAuthorizationEvent(const AuthorizationEvent& event) = 0;
};

// Unsubscribe answers 1 while the sink is being called; it is released when that call returns.
struct IAuthorizationEventSubscription
    : tuva::ISubscription<IAuthorizationEventSink, tuva::InterfaceId{0xE7010DC5}> {
    virtual tuva::result_t UnsubscribeAndWait(IAuthorizationEventSink* sink) = 0;
};

}  // namespace huxwend_common
