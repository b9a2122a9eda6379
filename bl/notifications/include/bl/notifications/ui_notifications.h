// Notifications inside the product's windows, and who decides when they are shown.
#pragma once

#include "bl/core/ui_session_id.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

// What a user interface says of itself when it asks for something to show.
struct UiState {
    UiSessionId guiId = UiSessionId::Invalid;
    std::uint32_t activeWindows = 0;
};

struct UINotification {
    tuva::any_struct_t data;
    std::uint32_t effectiveId = 0;  // in the notification settings
    tuva::string8_t tag;
    tuva::InterfacePtr<tuva::IObject> handler;
};

// Of several answers the largest counts.
enum class UINotificationAction : std::uint32_t { Show = 0, Postpone = 1, Drop = 2 };

struct IUINotificationDecisionEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2308A2F5};
    // The state is null when no user interface asks, and a postponed notification is decided anew.
    virtual tuva::result_t ShouldShowNotification(const UINotification& notification, const UiState* ui,
                                                  UINotificationAction& resultAction) = 0;
};
// What was held back may go out now.
struct IUINotificationDecisionChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x089C9215};
    virtual tuva::result_t OnUINotificationDecisionChanged() = 0;
};

}  // namespace product_platform
