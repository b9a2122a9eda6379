// Short messages to the user. They wait for a user interface that can show them.
#pragma once

#include "bl/notifications/ui_notifications.h"

namespace product_platform {

enum class BalloonDisplayMode : std::uint32_t {
    Ghost = 0,  // listed, but doesn't pop up
    Show = 1,
    ForceShow = 2,  // also while the user wants quiet
};

struct ToastInfo {
    tuva::string8_t tag;
    std::uint64_t timeToLive = 604'800'000;  // milliseconds: a week
    BalloonDisplayMode displayMode = BalloonDisplayMode::Show;
};

struct Balloon {
    std::uint32_t notificationId = 0;  // high half: 1 critical, 2 error, 3 important, 4 not important
    tuva::any_struct_t params;
    std::uint32_t displayType = 0;              // for the user interface
    UiSessionId target = UiSessionId::Invalid;  // the first active one that asks; Any: every one
    ToastInfo toast;

    void SetToast(ToastInfo info) { toast = std::move(info); }
};

struct IBalloonQueue : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3B24E030};
    virtual tuva::result_t Push(std::uint32_t notificationId, const tuva::any_struct_t& params,
                                std::uint32_t displayType, const ToastInfo& toast) = 0;
    // The owner is released when the balloon is gone.
    virtual tuva::result_t PushBalloon(const Balloon& balloon, tuva::IObject* owner) = 0;
    virtual tuva::result_t RemoveByToastTag(std::string_view tag) = 0;
};

// The side of the user interface. It pops until nothing is left, and is told when to begin again.
struct IBalloonUiSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6B2D083F}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnQueueNotEmpty() = 0;
    virtual tuva::result_t OnBalloonsRemoved(std::string_view tag) = 0;  // those on the screen go too
};
struct IBalloonUiQueue : tuva::ISubscriptionTo<IBalloonUiSink> {
    // 0x8000004C when nothing is to be shown, and for an unknown client.
    virtual tuva::result_t Pop(const UiState& client, Balloon& balloon,
                               tuva::InterfacePtr<tuva::IObject>& owner) = 0;
    // Those for this client and those for any one, held back or not.
    virtual tuva::result_t GetCount(UiSessionId client, std::uint32_t& count) = 0;
};

// Balloons that wait until the user is at the machine.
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
// A full queue asks whether two neighbours can become one; the first may be changed.
struct IBalloonMergeEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAB38292F};
    virtual bool Merge(Balloon& first, std::uint32_t count, const Balloon& second) = 0;
};
// Silence is over.
struct IShouldShowNotificationsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0F70139E};
    virtual tuva::result_t OnShouldShowNotifications(bool show) = 0;
};

}  // namespace product_platform
