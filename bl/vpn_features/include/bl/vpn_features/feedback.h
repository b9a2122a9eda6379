// Requests for the user's feedback after repeated use of a feature.
#pragma once

#include <string_view>

#include "tuva/events.h"

namespace vesp {

enum class VpnFeedbackTrigger : std::uint32_t {
    SplitTunnelingSettingsEntered = 0,
    WifiDozadIdorederizEnabled = 1,
    LocationAddedToFavorites = 2,
    Undefined = 0xFFFFFFFF,  // no trigger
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

// Functions that take a trigger return 0x80000046 if it isn't one of the three.
struct IVpnFeedbackController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9E296925};
    // Returns the trigger whose request the user interface must show.
    virtual tuva::result_t GetActiveTrigger(VpnFeedbackTrigger& trigger) = 0;
    // Counts one use, unless the trigger is already active. Returns 1 if no trigger is active afterwards.
    virtual tuva::result_t IncrementTrigger(VpnFeedbackTrigger trigger) = 0;
    virtual tuva::result_t DecrementTrigger(VpnFeedbackTrigger trigger) = 0;
    // After either call, requests pause for 30 days. A trigger gets none after completion or two
    // cancellations.
    virtual tuva::result_t MarkFeedbackCanceled(VpnFeedbackTrigger trigger) = 0;
    virtual tuva::result_t MarkFeedbackCompleted(VpnFeedbackTrigger trigger) = 0;
};

// Events arrive one at a time, in the order of the changes.
struct IVpnFeedbackControllerEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD044B74}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnActiveTriggerChanged(VpnFeedbackTrigger trigger) = 0;
};

}  // namespace vesp
