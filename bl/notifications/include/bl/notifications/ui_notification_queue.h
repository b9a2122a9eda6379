// Notifications that wait until a window of the product shows them.
#pragma once

#include "bl/notifications/ui_notifications.h"

namespace product_platform {

// For logics. Empty data is ignored. By default, the data's type is the notification's ID in the user's
// settings. The target Any means all user interfaces.
struct IUINotificationQueue : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x40FA9818};
    // The user interface that fetches the notification also gets `handler`, which may be null.
    virtual void Push(const tuva::any_struct_t& data, tuva::IObject* handler, std::string_view tag,
                      UiSessionId target) = 0;
    virtual void PushWithId(std::uint32_t effectiveId, const tuva::any_struct_t& data, tuva::IObject* handler,
                            std::string_view tag, UiSessionId target) = 0;
    // Replaces waiting notifications whose data has the same type.
    virtual void PushOrReplace(const tuva::any_struct_t& data, tuva::IObject* handler, std::string_view tag,
                               UiSessionId target) = 0;
    // Doesn't remove postponed notifications.
    virtual void Remove(std::string_view tag, UiSessionId target) = 0;
};

// User interfaces call Pop until nothing is left, and again after OnQueueNotEmpty.
struct IUINotificationClientQueues : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x284E189F};
    // Returns 0x8000004C if there is nothing to show, or the client is unknown.
    virtual tuva::result_t Pop(const UiState& client, UINotification& notification) = 0;
    virtual tuva::result_t GetCount(UiSessionId client, std::uint32_t& count) = 0;  // includes postponed ones
};

struct IUINotificationQueueEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEC20C5BC}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnQueueNotEmpty() = 0;
    virtual tuva::result_t OnNotificationRemoved(UiSessionId target, std::string_view tag) = 0;
};
struct IUINotificationPopEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9996FD8C}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnNotificationPopped(const UINotification& notification, UiSessionId client) = 0;
};

}  // namespace product_platform
