// Short messages to the user, which wait for a user interface that can show them.
#pragma once

#include "bl/notifications/ui_notifications.h"

namespace product_platform {

enum class BalloonDisplayMode : std::uint32_t {
    Ghost = 0,  // listed, but doesn't pop up
    Show = 1,
    ForceShow = 2,  // even in quiet modes
};

struct ToastInfo {
    tuva::string8_t tag;
    std::uint64_t timeToLive = 604'800'000;  // milliseconds (a week)
    BalloonDisplayMode displayMode = BalloonDisplayMode::Show;
};

struct Balloon {
    std::uint32_t notificationId = 0;  // high half: 1 critical, 2 error, 3 important, 4 not important
    tuva::any_struct_t params;
    std::uint32_t displayType = 0;              // used only by the user interface
    UiSessionId target = UiSessionId::Invalid;  // the first active client that asks; Any: all clients
    ToastInfo toast;

    void SetToast(ToastInfo info) { toast = std::move(info); }
};

struct IBalloonQueue : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3B24E030};
    virtual tuva::result_t Push(std::uint32_t notificationId, const tuva::any_struct_t& params,
                                std::uint32_t displayType, const ToastInfo& toast) = 0;
    // `owner` is released when the balloon is gone.
    virtual tuva::result_t PushBalloon(const Balloon& balloon, tuva::IObject* owner) = 0;
    virtual tuva::result_t RemoveByToastTag(std::string_view tag) = 0;
};

// User interfaces call Pop until nothing is left, and again after OnQueueNotEmpty.
struct IBalloonUiSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6B2D083F}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnQueueNotEmpty() = 0;
    virtual tuva::result_t OnBalloonsRemoved(std::string_view tag) = 0;  // remove them from the screen
};
struct IBalloonUiQueue : tuva::ISubscriptionTo<IBalloonUiSink> {
    // Returns 0x8000004C if there is nothing to show, or the client is unknown.
    virtual tuva::result_t Pop(const UiState& client, Balloon& balloon,
                               tuva::InterfacePtr<tuva::IObject>& owner) = 0;
    // Counts the balloons for this client and those for any client, including held ones.
    virtual tuva::result_t GetCount(UiSessionId client, std::uint32_t& count) = 0;
};

// Holds balloons until the user is at the machine.
struct IUserActivityBalloons : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA3C67580};
    virtual tuva::result_t PublishBalloon(std::uint32_t notificationId, const tuva::any_struct_t& params,
                                          std::string_view tag, std::uint32_t displayType) = 0;
    virtual tuva::result_t RevokeByTag(std::string_view tag) = 0;
};

// --- Events -------------------------------------------------------------------------------------------

struct IBalloonEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF04341A0};
    virtual bool ShouldHold(const Balloon& balloon) = 0;  // true: not now
};
struct IBalloonPoppedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x201FA3E6};
    virtual tuva::result_t OnBalloonPopped(const Balloon& balloon, tuva::IObject* owner) = 0;
};
// Fired if a queue is too long. Returns true if `second` was merged into `first`.
struct IBalloonMergeEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAB38292F};
    virtual bool Merge(Balloon& first, std::uint32_t count, const Balloon& second) = 0;
};
// Fired when silent mode ends.
struct IShouldShowNotificationsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0F70139E};
    virtual tuva::result_t OnShouldShowNotifications(bool show) = 0;
};

}  // namespace product_platform
