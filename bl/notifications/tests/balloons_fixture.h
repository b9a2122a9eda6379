// Fixture with the real balloon queue, and fakes of the user interfaces and the notification settings.
#pragma once

#include "bl/notifications/balloons.h"
#include "bl/notifications/notification_settings.h"
#include "bl/notifications/ui_sessions.h"
#include "testing/logic_test.h"
#include "tuva/host/sessions.h"
#include "winapi/machine/accounts.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kBalloonQueue;

namespace balloon_tests {

using namespace product_platform;
using namespace std::chrono_literals;
using tuva::result_t;
using Ids = std::vector<std::uint32_t>;

// The names cross over: kAnyOne is the enumerator Invalid, while the enumerator Any stands behind
// kEveryone. Use these constants rather than the enumerators when choosing a target.
inline constexpr UiSessionId kFirst = MakeUiSessionId(1, 100), kSecond = MakeUiSessionId(2, 200);
inline constexpr UiSessionId kAnyOne = UiSessionId::Invalid, kEveryone = UiSessionId::Any;

struct Text {
    tuva::string8_t text;
    TUVA_RECORD(Text, 0x7E570001, text)
};

// The destructor counts, so a test can tell when the last reference to a balloon's owner is gone.
// The counter is held by reference and has to outlive the Owner; it is atomic because the last
// release may happen on another thread.
struct Owner final : tuva::Implements<tuva::IObject> {
    explicit Owner(std::atomic<int>& released) : released(released) {}
    ~Owner() override { ++released; }
    std::atomic<int>& released;
};

struct BalloonsFixture : vesp::LogicTest {
    struct Screens final : tuva::Implements<pp::IUiSessionsProvider, IBalloonUiSink> {
        result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& sessions) override {
            std::scoped_lock lock(mutex);
            return sessions = connected, tuva::sOk;
        }
        result_t OnQueueNotEmpty() override { return ++announcements, tuva::sOk; }
        result_t OnBalloonsRemoved(std::string_view tag) override {
            return removed.emplace_back(tag), tuva::sOk;
        }

        std::mutex mutex;
        tuva::vector_t<UiSessionInfo> connected;
        std::atomic<int> announcements = 0;
        std::vector<std::string> removed;
    };

    struct Choices final : tuva::Implements<INotificationSettings, INotificationSettingsAccessor> {
        result_t GetAccessor(tuva::InterfacePtr<INotificationSettingsAccessor>& accessor) override {
            // Settings and accessor are one object, so a change that a test makes to inTray counts
            // from the next IsEnabled call on.
            return accessor = tuva::InterfacePtr(this), tuva::sOk;
        }
        result_t IsEnabled(std::uint32_t id, NotificationChannel channel, bool& enabled) override {
            // With inTray = {5: true}, id 5 is enabled in the tray but not in another channel,
            // both with sOk. Id 6 yields false and eNotFound, so "switched off" and "unknown" stay
            // distinguishable.
            enabled = inTray.contains(id) && inTray.at(id) && channel == kTrayChannel;
            return inTray.contains(id) ? tuva::sOk : tuva::eNotFound;
        }
        result_t SetIsEnabled(std::uint32_t, std::uint32_t, bool) override { return tuva::eNotImplemented; }
        result_t GetParameter(std::uint32_t, std::uint32_t&) override { return tuva::eNotImplemented; }

        std::map<std::uint32_t, bool> inTray;
    };

    BalloonsFixture() {
        machine.accounts().LogOn(u"Guest", 2);
        Put<pp::IUiSessionsProvider>(screens);
        Put<INotificationSettings>(choices);
        PutEvents<IUiSessionEvents>();
        PutEvents<tuva::ISessionChangeEvent>();
        // The fakes and event sources are in place before the queue is registered, so it finds
        // them whenever it is created.
        Register(kBalloonQueue);
        Subscribe<IBalloonUiSink>(screens.get());
    }

    void Connect(UiSessionId ui) {
        {
            // The lock ends before the event fires, because a handler that calls GetUiSessions
            // takes the same mutex, which isn't recursive. The list changes first so that such a
            // handler already sees the new session.
            std::scoped_lock lock(screens->mutex);
            screens->connected.push_back({.guiId = ui});
        }
        Fire(&IUiSessionEvents::OnUiConnected, UiSessionInfo{.guiId = ui});
    }
    void Disconnect(UiSessionId ui) {
        {
            std::scoped_lock lock(screens->mutex);
            std::erase_if(screens->connected, [&](const UiSessionInfo& other) { return other.guiId == ui; });
        }
        Fire(&IUiSessionEvents::OnUiDisconnected, UiSessionInfo{.guiId = ui});
    }

    void Push(std::uint32_t id, UiSessionId target = kAnyOne, ToastInfo toast = {},
              tuva::IObject* owner = nullptr) {
        const Balloon balloon{.notificationId = id, .target = target, .toast = std::move(toast)};
        EXPECT_EQ(Get<IBalloonQueue>()->PushBalloon(balloon, owner), tuva::sOk);
    }

    // Pops until the queue returns anything but sOk. It doesn't settle first, so a caller must do
    // that if balloons may still be on their way. The last owner reference is dropped on return.
    std::vector<Balloon> PopNow(UiSessionId ui) {
        std::vector<Balloon> popped;
        Balloon balloon;
        tuva::InterfacePtr<tuva::IObject> owner;
        while (Get<IBalloonUiQueue>()->Pop({ui}, balloon, owner) == tuva::sOk) popped.push_back(balloon);
        return popped;
    }
    Ids Shown(UiSessionId ui = kFirst) {
        // Pending work has to finish before popping, or a balloon just pushed could be missed.
        // Popping also uses the balloons up: a second call returns only what came in between.
        Settle();
        Ids ids;
        for (const Balloon& balloon : PopNow(ui)) ids.push_back(balloon.notificationId);
        return ids;
    }
    // Returns the number of announcements since the last call.
    int Announced() {
        Settle();
        // Reading and resetting in one atomic step keeps an announcement that arrives at this
        // moment from being lost.
        return screens->announcements.exchange(0);
    }

    const tuva::InterfacePtr<Screens> screens = tuva::Make<Screens>();
    const tuva::InterfacePtr<Choices> choices = tuva::Make<Choices>();
};

}  // namespace balloon_tests
}  // namespace bl::notifications
