// Notifications that wait until a window of the product shows them.
#pragma once

#include "bl/notifications/ui_notifications.h"

namespace product_platform {

// For logics. Data without a structure is ignored. The type of the data is the notification's id in the
// user's settings, and the target Any means every user interface.
struct IUINotificationQueue : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x40FA9818};
    // The handler travels with the notification, to the user interface that fetches it. It may be null.
    virtual void Push(const tuva::any_struct_t& data, tuva::IObject* handler, std::string_view tag,
                      UiSessionId target) = 0;
    virtual void PushWithId(std::uint32_t effectiveId, const tuva::any_struct_t& data, tuva::IObject* handler,
                            std::string_view tag, UiSessionId target) = 0;
    // Takes the place of one that waits with data of the same type.
    virtual void PushOrReplace(const tuva::any_struct_t& data, tuva::IObject* handler, std::string_view tag,
                               UiSessionId target) = 0;
    // Leaves postponed notifications in the queue.
    virtual void Remove(std::string_view tag, UiSessionId target) = 0;
};

// The side of the user interface. It pops until nothing is left, and is told when to begin again.
struct IUINotificationClientQueues : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x284E189F};
    // 0x8000004C when nothing is to be shown, and for an unknown client.
    virtual tuva::result_t Pop(const UiState& client, UINotification& notification) = 0;
    virtual tuva::result_t GetCount(UiSessionId client, std::uint32_t& count) = 0;  // held back or not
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
