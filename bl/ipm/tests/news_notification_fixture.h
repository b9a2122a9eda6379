// Fixture for news notifications, with the real queues and silent mode.
#pragma once

#include "bl/core/init_mode.h"
#include "bl/ipm/notification_center.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/notification_settings.h"
#include "bl/notifications/ui_notification_queue.h"
#include "bl/notifications/ui_sessions.h"
#include "news_fixture.h"
#include "tuva/host/sessions.h"

namespace bl::notifications {
extern const product_platform::LogicRegistryRecord kBalloonQueue, kBalloonSilentMode, kUINotificationQueue;
}

namespace bl::ipm {

extern const LogicRegistryRecord kNewsNotificationLogic, kNewsNotifications;

inline constexpr UiSessionId kFirst = MakeUiSessionId(1, 100), kSecond = MakeUiSessionId(2, 200);

// Adds the real balloon queue, silent mode and window queue to the news fixture. A test connects
// user interfaces, lets the news logic fill the queues, and then pops them as a user interface
// would.
struct NewsNotificationFixture : NewsFixture {
    // Stands for the connected sessions, the notification settings and the sink that hears of
    // removed balloons. The mutex guards the session list.
    struct Screens final : tuva::Implements<pp::IUiSessionsProvider, INotificationSettings, IBalloonUiSink> {
        result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& sessions) override {
            std::scoped_lock lock(mutex);
            return sessions = connected, sOk;
        }
        result_t GetAccessor(InterfacePtr<INotificationSettingsAccessor>&) override {
            return tuva::eNotImplemented;
        }
        // Ignored on purpose of the setup: balloons stay queued until a test calls PopBalloons.
        result_t OnQueueNotEmpty() override { return sOk; }
        result_t OnBalloonsRemoved(std::string_view tag) override {
            return removed.Add(std::string(tag)), sOk;
        }

        std::mutex mutex;
        tuva::vector_t<UiSessionInfo> connected;
        Log removed;
    };

    NewsNotificationFixture() {
        // The providers and event hubs are put in place before the logics that use them are
        // registered.
        Put<pp::IUiSessionsProvider>(screens);
        Put<INotificationSettings>(screens);
        PutEvents<IUiSessionEvents>();
        PutEvents<tuva::ISessionChangeEvent>();
        for (const auto* logic :
             {&notifications::kBalloonQueue, &notifications::kBalloonSilentMode,
              &notifications::kUINotificationQueue, &kNewsNotificationLogic, &kNewsNotifications})
            Register(*logic);
        Subscribe<IBalloonUiSink>(screens.get());
    }

    // The session is listed before the event is fired, so a handler that asks for the sessions
    // already finds it. The lock is released first, because such a handler would block on the same
    // mutex in GetUiSessions.
    void Connect(UiSessionId ui, const char* user) {
        const UiSessionInfo info{.guiId = ui, .userSid = user};
        std::unique_lock lock(screens->mutex);
        screens->connected.push_back(info);
        lock.unlock();
        Fire(&IUiSessionEvents::OnUiConnected, info);
    }
    void Disconnect(UiSessionId ui, const char* user) {
        std::unique_lock lock(screens->mutex);
        // Sessions are matched by guiId alone; the user only travels in the event.
        std::erase_if(screens->connected, [&](const UiSessionInfo& other) { return other.guiId == ui; });
        lock.unlock();
        Fire(&IUiSessionEvents::OnUiDisconnected, UiSessionInfo{.guiId = ui, .userSid = user});
    }

    // Returns the IDs in the balloons that this user interface receives now, as "a b; c; ".
    std::string PopBalloons(UiSessionId ui = kFirst) {
        std::string told;
        Balloon balloon;
        InterfacePtr<tuva::IObject> owner;
        // Pops until the queue has nothing more for this user interface, so a second call in a row
        // returns an empty string.
        while (Get<IBalloonUiQueue>()->Pop({ui}, balloon, owner) == sOk) {
            if (const auto* const one = balloon.params.As<NewsBalloonItem>())
                told += one->item.contentId + " ";
            if (const auto* const several = balloon.params.As<NewsBalloonList>())
                for (const GenericNewsItem& item : several->items) told += item.contentId + " ";
            // Turns the space after the last ID into the end mark: "a b " becomes "a b;", and the
            // next line adds the separating space.
            told.back() = ';';
            told += " ";
        }
        return told;
    }
    // activeWindows is a set of bit flags for the windows open in this user interface, and it can
    // decide whether an item is still handed out.
    std::string PopWindows(UiSessionId ui = kFirst, std::uint32_t activeWindows = 0) {
        std::string opened;
        UINotification notification;
        while (Get<IUINotificationClientQueues>()->Pop({ui, activeWindows}, notification) == sOk)
            opened += Cast<GenericNewsItem>(notification.data).contentId + " ";
        return opened;
    }

    const InterfacePtr<Screens> screens = tuva::Make<Screens>();
};

}  // namespace bl::ipm
