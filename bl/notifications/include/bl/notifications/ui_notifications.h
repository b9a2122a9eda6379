// Notifications in the product's windows, and the decisions when to show them.
#pragma once

#include "bl/core/ui_session_id.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

// State of a user interface that asks for messages.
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

// If deciders disagree, the largest value counts.
enum class UINotificationAction : std::uint32_t { Show = 0, Postpone = 1, Drop = 2 };

struct IUINotificationDecisionEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2308A2F5};
    // `ui` is null if a postponed notification is decided again without a request.
    virtual tuva::result_t ShouldShowNotification(const UINotification& notification, const UiState* ui,
                                                  UINotificationAction& resultAction) = 0;
};
// Fired when deciders may answer differently than before.
struct IUINotificationDecisionChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x089C9215};
    virtual tuva::result_t OnUINotificationDecisionChanged() = 0;
};

}  // namespace product_platform
