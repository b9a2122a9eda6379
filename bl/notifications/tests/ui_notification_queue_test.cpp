/*
 * Checks the path of a UI notification through its queue: routing to user interfaces, the
 * deciders' verdicts, replacement, removal, the user's own choices and release at the end. Tests
 * push notifications, let the queue settle and then pop as a client would, while fakes record
 * questions, announcements and removals. Most tests use scripted deciders, and the last fixture
 * uses the quiet modes instead.
 */
#include "bl/core/init_mode.h"
#include "bl/notifications/product_states.h"
#include "bl/notifications/quiet_modes.h"
#include "ui_notifications_fixture.h"

namespace bl::product {
extern const product_platform::LogicRegistryRecord kProductSyncData;
}

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kBalloonSilentMode, kDndMode, kProductStates,
    kUserActivities;

namespace balloon_tests {
namespace {

using testing::ElementsAre;
using testing::Pair;

struct UINotificationQueueTest : UINotificationsFixture {
    // Answers from a table of tags and leaves the action alone for tags that aren't in it. It
    // notes each question, with one question mark if a user interface was given and two if not.
    struct Decider final : tuva::Implements<IUINotificationDecisionEvent> {
        result_t ShouldShowNotification(const UINotification& notification, const UiState* ui,
                                        UINotificationAction& resultAction) override {
            // Each decider has to start from Show, even when another one has already chosen to
            // postpone.
            EXPECT_EQ(resultAction, UINotificationAction::Show);
            asked += notification.tag + (ui ? "? " : "?? ");
            if (actions.contains(notification.tag)) resultAction = actions[notification.tag];
            return tuva::sOk;
        }
        std::map<tuva::string8_t, UINotificationAction> actions;
        std::string asked;
    };

    UINotificationQueueTest() {
        // Subscribed in array order, which the check of the second decider's questions relies on.
        for (const auto& decider : deciders) Subscribe<IUINotificationDecisionEvent>(decider.get());
        Subscribe<IUINotificationQueueEvents>(windows.get());
        Subscribe<IUINotificationPopEvents>(windows.get());
    }

    std::string Shown(UiSessionId ui = kFirst) {
        Settle();
        return Popped(ui);
    }
    // Reading resets the counter, so each call reports only what was announced since the last one.
    int Announced() {
        Settle();
        return windows->announcements.exchange(0);
    }
    // Includes postponed notifications, so the count can be above zero while Shown returns
    // nothing.
    std::uint32_t Count(UiSessionId ui = kFirst) {
        Settle();
        std::uint32_t count = 0;
        EXPECT_EQ(Get<IUINotificationClientQueues>()->GetCount(ui, count), tuva::sOk);
        return count;
    }
    void DecideAnew() {
        Fire(&IUINotificationDecisionChangedEvent::OnUINotificationDecisionChanged);
        Settle();
    }

    const tuva::InterfacePtr<Windows> windows = tuva::Make<Windows>();
    const tuva::InterfacePtr<Decider> deciders[2] = {tuva::Make<Decider>(), tuva::Make<Decider>()};
};

TEST_F(UINotificationQueueTest, RoutesNotificationsToTheirUserInterfaces) {
    // Nobody is connected yet. A notification for everyone waits for the first user interface, but
    // one for a specific, absent user is lost.
    PushText("early");
    PushText("lost", kSecond);
    // The next push has to find this user interface by itself, and then delivers the early
    // notification too.
    screens->connected.push_back({.guiId = kFirst});  // the queue isn't notified
    PushText("all");
    EXPECT_EQ(Announced(), 1);
    Connect(kSecond);
    EXPECT_EQ(Announced(), 1);
    PushText("both");
    PushText("second", kSecond);
    EXPECT_EQ(Announced(), 1);
    EXPECT_EQ(Shown(), "early all both ");
    // The second user joined later, so it gets neither of the notifications that went to the
    // first.
    EXPECT_EQ(Shown(kSecond), "both second ");
    EXPECT_EQ(windows->popped, "early all both both second ");

    PushText("gone");
    Settle();
    Disconnect(kFirst);
    std::uint32_t count;
    UINotification notification;
    // Pushing accepts kEveryone and kAnyOne as targets, but neither has a queue of its own to
    // count or pop from, and a disconnected user no longer has one.
    for (const UiSessionId unknown : {kFirst, kEveryone, kAnyOne}) {
        EXPECT_EQ(Get<IUINotificationClientQueues>()->GetCount(unknown, count), tuva::eNotFound);
        EXPECT_EQ(Get<IUINotificationClientQueues>()->Pop({unknown}, notification), tuva::eNotFound);
    }
    Connect(kFirst);
    // Disconnecting discards what was waiting, so the same user starts again with an empty queue.
    EXPECT_EQ(Shown(), "");
}

TEST_F(UINotificationQueueTest, FollowsTheStrictestDecider) {
    using enum UINotificationAction;
    Connect(kFirst);
    deciders[0]->actions = {{"later", Postpone}, {"never", Drop}, {"mixed", Postpone}};
    deciders[1]->actions = {{"mixed", Drop}};
    for (const char* tag : {"later", "never", "mixed", "now"}) PushText(tag);
    // Drop wins over Postpone, which wins over Show: mixed is postponed by the first decider and
    // dropped by the second.
    EXPECT_EQ(Shown(), "now ");
    EXPECT_EQ(Count(), 1);
    // The first decider has dropped "never", so the second isn't asked about it.
    EXPECT_EQ(deciders[1]->asked, "later? mixed? now? ");
    Announced();

    DecideAnew();
    // Asking again with the same outcome must not wake the clients.
    EXPECT_EQ(Announced(), 0);
    deciders[0]->actions.clear();
    DecideAnew();
    EXPECT_EQ(Announced(), 1);
    EXPECT_EQ(Shown(), "later ");

    deciders[0]->actions = {{"later", Postpone}};
    PushText("later");
    EXPECT_EQ(Shown(), "");
    // A postponed notification can still be dropped when the decision changes.
    deciders[0]->actions = {{"later", Drop}};
    DecideAnew();
    EXPECT_EQ(Count(), 0);
}

TEST_F(UINotificationQueueTest, ReplacesPostponedNotificationsButRemovesOnlyReadyOnes) {
    Connect(kFirst);
    const auto replace = [&](std::uint32_t number) {
        Get<IUINotificationQueue>()->PushOrReplace(tuva::any_struct_t(Number{number}), nullptr, "Number",
                                                   kEveryone);
    };
    std::atomic<int> released = 0;
    const auto pushText = [&] { PushText("text", kFirst, tuva::Make<Owner>(released).get()); };
    replace(1);
    pushText();
    // Takes the place of number 1, so one number and one text remain.
    replace(2);
    EXPECT_EQ(Count(), 2);

    deciders[0]->actions = {{"Number", UINotificationAction::Postpone},
                            {"text", UINotificationAction::Postpone}};
    // Popping asks the deciders, which moves both notifications from ready to postponed.
    EXPECT_EQ(Shown(), "");
    replace(3);
    pushText();
    // The new number replaces the postponed one, while the new text joins the old: one number and
    // two texts.
    EXPECT_EQ(Count(), 3);
    EXPECT_EQ(released, 0);
    // An empty tag removes nothing and isn't even passed on to the windows.
    Get<IUINotificationQueue>()->Remove("", kEveryone);
    Get<IUINotificationQueue>()->Remove("Number", kSecond);
    // Takes only the text that is still ready. The postponed one stays, so one owner is released
    // and two notifications remain.
    Get<IUINotificationQueue>()->Remove("text", kEveryone);
    EXPECT_EQ(Count(), 2);
    EXPECT_EQ(released, 1);
    EXPECT_THAT(windows->removed, ElementsAre(Pair(kSecond, "Number"), Pair(kEveryone, "text")));

    deciders[0]->actions.clear();
    DecideAnew();
    UINotification notification;
    ASSERT_EQ(Get<IUINotificationClientQueues>()->Pop({kFirst}, notification), tuva::sOk);
    EXPECT_EQ(tuva::Cast<Number>(notification.data).number, 3);
    EXPECT_EQ(Shown(), "text ");
}

TEST_F(UINotificationQueueTest, DropsOnlyNotificationsThatTheUserSwitchedOff) {
    Connect(kFirst);
    // Passes an explicit ID, by which the user's choices are looked up. Push has no such argument,
    // so there the ID comes from the data's type.
    const auto push = [&](std::uint32_t id, std::string_view tag) {
        Get<IUINotificationQueue>()->PushWithId(id, tuva::any_struct_t(Text()), nullptr, tag, kFirst);
    };
    const auto text = static_cast<std::uint32_t>(Text::kSerId);
    choices->inTray = {{1, true}, {2, false}, {text, false}};
    push(1, "wanted");
    push(2, "unwanted");
    push(3, "unknown");
    PushText("text");
    Get<IUINotificationQueue>()->Push({}, nullptr, "nothing", kFirst);
    // Left are "wanted" and "unknown", whose ID isn't in the table. The other two are switched
    // off, and the last push has no data.
    EXPECT_EQ(Count(), 2);
    // The choice is checked again when popping, so "wanted" is dropped after all.
    choices->inTray[1] = false;  // while the notification waits
    EXPECT_EQ(Shown(), "unknown ");
}

TEST_F(UINotificationQueueTest, ReleasesWaitingNotificationsWhenTheProductStops) {
    std::atomic<int> released = 0;
    {
        const auto queue = Get<IUINotificationQueue>();
        const auto handler = tuva::Make<Owner>(released);
        queue->Push(tuva::any_struct_t(Text()), handler.get(), "waits", kEveryone);
        Settle();
    }
    EXPECT_EQ(released, 0);
    Stop();
    EXPECT_EQ(released, 1);
}

// Uses the quiet modes themselves as deciders, to check that they and the queue work together.
struct QuietWindowsTest : UINotificationsFixture {
    struct NoNotifications final : tuva::Implements<IStateToNotificationConverter> {
        std::uint32_t Convert(std::string_view) override { return 0; }
    };
    QuietWindowsTest() {
        Put<IStateToNotificationConverter>(tuva::Make<NoNotifications>());
        for (const auto* logic :
             {&kBalloonSilentMode, &kDndMode, &kProductStates, &kUserActivities, &product::kProductSyncData})
            Register(*logic);
        Connect(kFirst);
    }
};

TEST_F(QuietWindowsTest, PostponesNotificationsInQuietModes) {
    const std::function<void(bool)> modes[] = {
        [&](bool on) {
            // Silent mode has no event that ends it here, so switching it off means letting its
            // hour pass.
            if (on) return Fire(&IPostInstallEvent::OnPostInstall, InstallReason::SilentUpdate);
            Advance(1h);
        },
        [&](bool on) {
            EXPECT_EQ(Get<IUserActivities>()->UpdateImportantActivity(kFirst, ActivityKind::Unknown, on),
                      tuva::sOk);
        },
        [&](bool on) { EXPECT_EQ(Get<IUserActivities>()->SetFullScreenState(kFirst, on), tuva::sOk); },
    };
    for (const auto& set : modes) {
        set(true);
        PushText("text");
        Settle();
        EXPECT_EQ(Popped(), "");
        set(false);
        // The test fires no decision event itself, so the end of the mode alone has to bring the
        // notification back.
        Settle();
        EXPECT_EQ(Popped(), "text ");
    }
}

}  // namespace
}  // namespace balloon_tests
}  // namespace bl::notifications
