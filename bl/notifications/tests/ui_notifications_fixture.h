// Fixture with the real notification queue, and a fake of its subscribers.
#pragma once

#include "balloons_fixture.h"
#include "bl/notifications/ui_notification_queue.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kUINotificationQueue;

namespace balloon_tests {

// A second kind of data besides Text. Its value shows which of several notifications with the same
// tag has survived.
struct Number {
    std::uint32_t number = 0;
    TUVA_RECORD(Number, 0x7E570002, number)
};

struct UINotificationsFixture : BalloonsFixture {
    // Records what the queue tells its subscribers. Only the counter is atomic, so read the other
    // two when no events are arriving.
    struct Windows final : tuva::Implements<IUINotificationQueueEvents, IUINotificationPopEvents> {
        result_t OnQueueNotEmpty() override { return ++announcements, tuva::sOk; }
        result_t OnNotificationRemoved(UiSessionId target, std::string_view tag) override {
            return removed.emplace_back(target, tag), tuva::sOk;
        }
        result_t OnNotificationPopped(const UINotification& notification, UiSessionId) override {
            return popped += notification.tag + " ", tuva::sOk;
        }

        std::atomic<int> announcements = 0;
        std::vector<std::pair<UiSessionId, std::string>> removed;
        std::string popped;
    };

    UINotificationsFixture() { Register(kUINotificationQueue); }

    // The tag also serves as the text, so tests can recognize a notification by its tag alone. The
    // handler is optional.
    void PushText(std::string_view tag, UiSessionId target = kEveryone, tuva::IObject* handler = nullptr) {
        Get<IUINotificationQueue>()->Push(tuva::any_struct_t(Text{tuva::string8_t(tag)}), handler, tag,
                                          target);
    }
    // Pops until the first result other than success, so an empty queue and an unknown user both
    // give an empty string. It doesn't settle, so callers that need pending pushes included must
    // do that first.
    std::string Popped(UiSessionId ui = kFirst) {
        std::string tags;
        UINotification notification;
        while (Get<IUINotificationClientQueues>()->Pop({ui}, notification) == tuva::sOk)
            tags += notification.tag + " ";
        return tags;
    }
};

}  // namespace balloon_tests
}  // namespace bl::notifications
