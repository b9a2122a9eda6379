// Questions to the user, which wait for a user interface and an answer.
#pragma once

#include "bl/core/ui_session_id.h"
#include "tuva/events.h"
#include "tuva/structure.h"
#include "tuva/vector.h"

namespace product_platform {

// Questions with the same queue name are shown one after another.
struct RequestQueueKey {
    tuva::string16_t resolverName;
    tuva::string16_t queueName;
};

struct ActionRequest {
    tuva::any_struct_t payload;
    RequestQueueKey key;  // without a queue name, waits for no other question
};

struct IActionRequestCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3D87772D};
    // Called once unless the question is revoked, and never from inside the call that asked. `result` is 0
    // with an answer, and 0x80000051 if the user refuses or the product stops.
    virtual tuva::result_t OnRequestCompleted(tuva::result_t result, const tuva::any_struct_t& answer) = 0;
};

struct IActionRequest : tuva::IObject {
    // Removes an open question: its payload stays unchanged, and its callback isn't called. Doesn't wait for
    // a callback that is already running, because callers revoke under a lock that their callback takes. If
    // they have asked again by then, they must tell the two questions apart.
    virtual tuva::result_t Revoke() = 0;
};

// If the result is 0, the payload contains the answer. Otherwise, it stays unchanged.
struct IModernAlertsSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEE0EADE2};
    // Waits for the answer, so callbacks mustn't call it. Returns 0x8000004C if no active session has a user
    // interface.
    virtual tuva::result_t Resolve(const RequestQueueKey& key, tuva::any_struct_t& payload) = 0;
    // `payload` must live as long as the callback, for example as its member. It is also the callback's
    // `answer`.
    virtual tuva::result_t ResolveAsync(const RequestQueueKey& key, tuva::any_struct_t& payload,
                                        IActionRequestCallback* callback,
                                        tuva::InterfacePtr<IActionRequest>& request) = 0;
};

// Implemented by the module, under the service key below, and by each user interface, in its own locator.
struct IActionRequestResolver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0FD568B3};
    static constexpr std::uint32_t kServiceKey = 0x2CE82107;
    // `selector` is one user interface, Any, or Invalid for the one in the active session. If there is none,
    // the question waits if `wait` is true, or else fails with 0x8000004C. The answer may have any type, or
    // be empty.
    virtual tuva::result_t PushRequest(UiSessionId selector, bool wait, std::uint32_t kind,
                                       const ActionRequest& request, IActionRequestCallback* callback,
                                       tuva::InterfacePtr<IActionRequest>& handle) = 0;
};

inline constexpr tuva::ClassId kBusyUserNotificationsClass{0xAB32B292};

// Holds back listed requests while the user is busy. The lists contain the type IDs of their payloads.
struct IBusyUserNotificationsControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x112AC056};
    using Ids = tuva::vector_t<std::uint32_t>;
    virtual tuva::result_t SetFirstList(const Ids& ids) = 0;
    virtual tuva::result_t SetSecondList(const Ids& ids) = 0;
    virtual tuva::result_t SetThirdList(const Ids& ids) = 0;
    virtual bool ShouldHold(std::uint32_t requestId, UiSessionId session) = 0;
};

}  // namespace product_platform
