// Successful and failed logins at the product's prompts.
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"

namespace huxwend_common {

struct AuthorizationEvent {
    tuva::string16_t login;
    tuva::result_t result = tuva::sOk;
};

// The module's own sink forwards events to its subscribers. A subscriber that throws terminates the process.
struct IAuthorizationEventSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD4A0D10F};
    virtual tuva::result_t OnAuthorizationEvent(const AuthorizationEvent& event) = 0;
};

// Unsubscribe returns 1 while the sink is being called, and releases it after that call.
struct IAuthorizationEventSubscription
    : tuva::ISubscription<IAuthorizationEventSink, tuva::InterfaceId{0xE7010DC5}> {
    virtual tuva::result_t UnsubscribeAndWait(IAuthorizationEventSink* sink) = 0;
};

}  // namespace huxwend_common
