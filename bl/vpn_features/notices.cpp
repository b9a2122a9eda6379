// Notifications about new devices, reset notification settings, and national reputation network segments.
#include "bl/vpn_features/notices.h"

#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/notification_settings.h"
#include "bl/notifications/ui_notification_queue.h"
#include "bl/portal/messages.h"
#include "bl/portal/xmpp.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using portal::NewDeviceMessage;
using tuva::any_struct_t;
using tuva::result_t;

// Turns the portal's message about a new device into a balloon. It handles one message type, for
// which the constructor registers this logic.
class NewDeviceInAccountNotification final
    : public Logic<NewDeviceInAccountNotification, Requires<IXmppClient, IBalloonQueue>,
                   Listens<IXmppMessageHandler>> {
public:
    static constexpr tuva::ClassId kClassId{0xC8F194A6};
    static constexpr char kName[] = "NewDeviceInAccountNotificaiton";  // misspelled in all existing traces

    explicit NewDeviceInAccountNotification(Context context) : Logic(std::move(context)) {
        constexpr tuva::SerId kType = NewDeviceMessage::kSerId;
        const tuva::InterfacePtr messages(&Get<IXmppClient>());
        // AddSubscription gets the result of the registration together with the function that
        // undoes it. The lambda holds its own pointer to the client, so it doesn't depend on this
        // logic's services when it is called.
        tuva::Check(AddSubscription(
            messages->RegisterMessageHandler(kType, SinkOf<IXmppMessageHandler>()),
            [messages] { return messages->UnregisterMessageHandler(kType); }, IXmppMessageHandler::kIid,
            IXmppClient::kIid));
    }

    result_t OnXmppMessage(const any_struct_t& message, IXmppResponder*) override {
        return Guarded([&] {
            const NewDeviceInAccountParams params{tuva::Cast<NewDeviceMessage>(message).deviceId};
            TUVA_TRACE(tracer(), 700) << "New device added notification arrived";
            // The result is dropped on purpose: the message counts as handled even if the balloon
            // can't be queued.
            std::ignore = Get<IBalloonQueue>().PushBalloon(
                {.notificationId = eNtfNewDeviceInAccount, .params = any_struct_t(params), .displayType = 1},
                nullptr);
        });
    }
};

// Shows a balloon for each event of the notification settings service. The event has no arguments,
// so the balloon's record is empty and serves only to identify the notice.
class NotificationSettingsResetBalloon final
    : public Logic<NotificationSettingsResetBalloon, Requires<IBalloonQueue>,
                   Follows<INotificationSettingsServiceEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x953E9A5F};
    static constexpr char kName[] = "NotificationSettingsResetBalloon";

    using Logic::Logic;

    result_t OnNotificationSettingsChanged() override {
        return Guarded([&] {
            // The toast always has the same tag, whereas the balloon for a new device sets none.
            std::ignore =
                Get<IBalloonQueue>().PushBalloon({.notificationId = eNtfNotificationSettingsReset,
                                                  .params = any_struct_t(NotificationSettingsResetParams()),
                                                  .displayType = 1,
                                                  .toast = {.tag = "NotificationSettingsReset"}},
                                                 nullptr);
        });
    }
};

// The monitor may hold a lock while firing its event, and revokes its own question when a segment is
// accepted, so both directions use the pipeline.
class SwitchedZephSegmentNotificationsLogic final
    : public Logic<SwitchedZephSegmentNotificationsLogic, WithPipeline,
                   Requires<IUINotificationQueue, IZEPHMonitor>, Publishes<ISwitchedZephSegmentNotifications>,
                   CreatedBy<ISwitchedZephSegmentEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xBE14DF34};
    static constexpr char kName[] = "SwitchedZephSegmentNotificationsLogic";
    using Logic::Logic;

    // The first direction, from the monitor to the user interface. The task runs after this call
    // may have returned, so it owns a copy of `name`; the view could be dangling by then.
    result_t OnSwitchedZephSegment(ZephSegmentKind kind, std::string_view name) override {
        return Guarded([&] {
            Trace("Switched ZEPH segment: ", kind, name);
            return PushSequentialTask([this, kind, name = tuva::string8_t(name)] { Show(kind, name); });
        });
    }

    // The opposite direction, from the product's window to the monitor. The caller learns only
    // whether the task was queued, because the result of AcceptSegment is dropped inside the task.
    result_t OnSegmentAccepted(ZephSegmentKind kind, std::string_view name) override {
        return Guarded([&] {
            Trace("Accepted ZEPH segment: ", kind, name);
            return PushSequentialTask([this, kind, name = tuva::string8_t(name)] {
                std::ignore = Get<IZEPHMonitor>().AcceptSegment(kind, name);
            });
        });
    }

private:
    void Trace(const char* what, ZephSegmentKind kind, std::string_view name) {
        TUVA_TRACE(tracer(), 700) << what << static_cast<std::uint32_t>(kind) << ", name " << name;
    }

    // Runs as a pipeline task, so questions are shown and removed in the order in which the
    // monitor reported the segments.
    void Show(ZephSegmentKind kind, const tuva::string8_t& name) {
        Trace("ZEPH segment: ", kind, name);
        IUINotificationQueue& queue = Get<IUINotificationQueue>();
        // Only a national segment needs the user's consent. After a switch to any other kind, a
        // question that is still open has lost its subject, so it is removed from all sessions.
        if (kind != ZephSegmentKind::National) return queue.Remove(kSwitchedZephSegmentTag, UiSessionId::Any);
        // The shared tag keeps at most one question open: if segment A is reported and then
        // segment B, the question about B replaces the one about A. The removal above relies on
        // the same tag.
        queue.PushOrReplace(any_struct_t(SwitchedZephSegmentParams{kind, name}), nullptr,
                            kSwitchedZephSegmentTag, UiSessionId::Any);
    }
};

}  // namespace

// A constant at namespace scope is local to its source file by default. `extern` makes these
// records visible to package.cpp, while the classes themselves stay in the unnamed namespace.
extern const LogicRegistryRecord kNewDeviceInAccountNotification =
    LogicRegistryRecord::Of<NewDeviceInAccountNotification>();
extern const LogicRegistryRecord kNotificationSettingsResetBalloon =
    LogicRegistryRecord::Of<NotificationSettingsResetBalloon>();
extern const LogicRegistryRecord kSwitchedZephSegmentNotifications =
    LogicRegistryRecord::Of<SwitchedZephSegmentNotificationsLogic>();

}  // namespace bl::vpn_features
