/*
 * Lets two threads pop notifications for the same user while the test pushes them and a decider
 * keeps changing its mind. It checks that each notification is shown in the end, and none twice.
 */
#include <thread>

#include "ui_notifications_fixture.h"

namespace bl::notifications::balloon_tests {
namespace {

// Postpones every third time it is asked.
struct Fickle final : tuva::Implements<IUINotificationDecisionEvent> {
    result_t ShouldShowNotification(const UINotification&, const UiState*,
                                    UINotificationAction& resultAction) override {
        if (++asked % 3 == 0) resultAction = UINotificationAction::Postpone;
        return tuva::sOk;
    }
    std::atomic<int> asked = 0;
};

using UINotificationThreadsTest = UINotificationsFixture;

TEST_F(UINotificationThreadsTest, LosesNoNotificationsWhileDecisionsChange) {
    constexpr int kNotifications = 90;
    Subscribe<IUINotificationDecisionEvent>(tuva::Make<Fickle>().get());
    Connect(kFirst);
    std::atomic<int> shown = 0;
    const auto client = [&] {
        while (shown < kNotifications) {
            const std::string tags = Popped();
            // Popped puts a space after each tag, so the spaces give the number of notifications.
            shown += static_cast<int>(std::ranges::count(tags, ' '));
            // Postponed notifications wait for this event. Without it the clients could loop
            // forever.
            Fire(&IUINotificationDecisionChangedEvent::OnUINotificationDecisionChanged);
            std::this_thread::yield();
        }
    };
    {
        const std::jthread first(client), second(client);
        for (int i = 0; i < kNotifications; ++i) {
            PushText("text");
            // No notification has this tag, so removing it must not take any away.
            Get<IUINotificationQueue>()->Remove("other", kEveryone);
        }
    }
    EXPECT_EQ(shown, kNotifications);
}

}  // namespace
}  // namespace bl::notifications::balloon_tests
