// When to ask the user for feedback: after a feature was used several times.
#pragma once

#include <string_view>

#include "tuva/events.h"

namespace vesp {

enum class VpnFeedbackTrigger : std::uint32_t {
    SplitTunnelingSettingsEntered = 0,
    WifiDozadIdorederizEnabled = 1,
    LocationAddedToFavorites = 2,
    Undefined = 0xFFFFFFFF,  // none
};

constexpr std::string_view GetName(VpnFeedbackTrigger trigger) {
    switch (trigger) {
        case VpnFeedbackTrigger::SplitTunnelingSettingsEntered:
            return "SplitTunnelingSettingsEntered";
        case VpnFeedbackTrigger::WifiDozadIdorederizEnabled:
            return "WifiDozadIdorederizEnabled";
        case VpnFeedbackTrigger::LocationAddedToFavorites:
            return "LocationAddedToFavorites";
        case VpnFeedbackTrigger::Undefined:
            return "Undefined";
    }
    return "INVALID_TRIGGER";
}

// All that take a trigger answer 0x80000046 for any but the three.
struct IVpnFeedbackController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9E296925};
    // Whose request the user interface is to show.
    virtual tuva::result_t GetActiveTrigger(VpnFeedbackTrigger& trigger) = 0;
    // Counts one use. 1: no trigger is active after it.
    virtual tuva::result_t IncrementTrigger(VpnFeedbackTrigger trigger) = 0;
    virtual tuva::result_t DecrementTrigger(VpnFeedbackTrigger trigger) = 0;
    // After either, nothing asks for thirty days. A trigger asks twice at most, and never once completed.
    virtual tuva::result_t MarkFeedbackCanceled(VpnFeedbackTrigger trigger) = 0;
    virtual tuva::result_t MarkFeedbackCompleted(VpnFeedbackTrigger trigger) = 0;
};

// Told one after the other, in the order of the changes.
struct IVpnFeedbackControllerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD044B74}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnActiveTriggerChanged(VpnFeedbackTrigger trigger) = 0;
};

}  // namespace vesp
