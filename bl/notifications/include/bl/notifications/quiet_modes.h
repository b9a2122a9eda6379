// Modes in which the user doesn't want to be disturbed.
#pragma once

#include "bl/core/ui_session_id.h"
#include "ostrel/task_manager.h"
#include "tuva/events.h"

namespace product_platform {

inline constexpr tuva::ClassId kBalloonSilentModeClass{0x3F5FA45A};
inline constexpr tuva::ClassId kDndModeClass{0xE99CF483};
inline constexpr tuva::ClassId kGamingModeClass{0xF5876B53};
inline constexpr tuva::ClassId kShouldShowAlertClass{0x5D673CCD};

struct IBalloonSilentMode : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCB60AD9A};
    virtual bool IsSilent() = 0;
};

// Implemented by several logics, each of which can prevent an alert.
struct IAlertDecider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE23DE8EC};
    virtual bool ShouldShowAlert(ost::ActionId action, const ost::Serializable& alert) = 0;
};
struct IShouldShowAlert : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBCCF06D1};
    virtual tuva::result_t AddDecider(IAlertDecider* decider) = 0;
};

enum class ActivityKind : std::uint32_t { Unknown = 0, Game = 1 };

// Subscribe through IUserActivities.
struct IActivitiesSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x24CE22BA}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnActivitiesChanged() = 0;
};
// Activities during which users must not be disturbed.
struct IUserActivities : tuva::ISubscriptionTo<IActivitiesSink> {
    // Any means all sessions: if `active` is false, it ends every activity of this kind.
    virtual tuva::result_t UpdateImportantActivity(UiSessionId session, ActivityKind kind, bool active) = 0;
    // The state is on while any user interface in an active session reports it.
    virtual tuva::result_t SetFullScreenState(UiSessionId ui, bool fullScreen) = 0;
    // Any: in any session.
    virtual bool HasImportantActivity(UiSessionId session) = 0;
    virtual bool HasImportantActivity(UiSessionId session, ActivityKind kind) = 0;
};

struct IFullScreenStateInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8796D2EA};
    virtual tuva::result_t GetFullScreenState(bool& fullScreen) = 0;
};
// Fired when the state may have changed, even if it stays the same.
struct IFullScreenStateEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBBBC7CAA};
    virtual tuva::result_t OnFullScreenState(bool fullScreen) = 0;
};

struct IIpmAgreementsAcceptanceFactProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB985AA61};
    virtual bool IsEulaAccepted() = 0;
};

}  // namespace product_platform
