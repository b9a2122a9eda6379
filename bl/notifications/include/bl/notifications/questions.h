// Questions to the user, which wait for a user interface and for an answer.
#pragma once

#include "bl/core/ui_session_id.h"
#include "tuva/events.h"
#include "tuva/structure.h"
#include "tuva/vector.h"

namespace product_platform {

// Questions of one queue are shown one after another.
struct RequestQueueKey {
    tuva::string16_t resolverName;
    tuva::string16_t queueName;
};

// What a user interface is asked.
struct ActionRequest {
    tuva::any_struct_t payload;
    RequestQueueKey key;  // without names it waits for no other
};

struct IActionRequestCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3D87772D};
    // Called once, never from inside the call that asked. 0 comes with the answer; 0x80000051 means that the
    // user refused or the product stops.
    virtual tuva::result_t OnRequestCompleted(tuva::result_t result, const tuva::any_struct_t& answer) = 0;
};

struct IActionRequest : tuva::IObject {
    // Takes an open question down: its payload stays as it is, and its callback is not called. It doesn't
    // wait for the callback of one that has just ended, because callers revoke under a lock that their
    // callback takes; who has asked anew by then has to tell the two questions apart.
    virtual tuva::result_t Revoke() = 0;
};

// The answer is written into the payload; any other result than 0 leaves that as it is.
struct IModernAlertsSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEE0EADE2};
    // Waits for the answer, so it is not for a callback to call. 0x8000004C without a user interface.
    virtual tuva::result_t Resolve(const RequestQueueKey& key, tuva::any_struct_t& payload) = 0;
    // The payload is a member of the callback, or lives as long in another way. It is the callback's
    // `answer`.
    virtual tuva::result_t ResolveAsync(const RequestQueueKey& key, tuva::any_struct_t& payload,
                                        IActionRequestCallback* callback,
                                        tuva::InterfacePtr<IActionRequest>& request) = 0;
};

// Offered by the module, under the service key below, and by every user interface on its own locator.
struct IActionRequestResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0FD568B3};
    static constexpr std::uint32_t kServiceKey = 0x2CE82107;
    // The selector is one user interface, Any, or Invalid for that of the active session. `wait`: until there
    // is one that fits; else 0x8000004C. An answer may be of any type, or none.
    virtual tuva::result_t PushRequest(UiSessionId selector, bool wait, std::uint32_t kind,
                                       const ActionRequest& request, IActionRequestCallback* callback,
                                       tuva::InterfacePtr<IActionRequest>& handle) = 0;
};

inline constexpr tuva::ClassId kBusyUserNotificationsClass{0xAB32B292};

// Requests that have to wait while the user is busy, by the ids of their payloads.
struct IBusyUserNotificationsControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x112AC056};
    using Ids = tuva::vector_t<std::uint32_t>;
    virtual tuva::result_t SetFirstList(const Ids& ids) = 0;
    virtual tuva::result_t SetSecondList(const Ids& ids) = 0;
    virtual tuva::result_t SetThirdList(const Ids& ids) = 0;
    virtual bool ShouldHold(std::uint32_t requestId, UiSessionId session) = 0;
};

}  // namespace product_platform
