/*
 * Checks how unread news becomes balloons, windows and notification center entries. News published
 * to the fake engine reaches the logic through Tell, the logic fills the queues of the connected
 * user interfaces, and the tests pop them after Settle. Popping counts as showing, so it affects
 * what is sent later. Silent mode and the hourly pace of urgent news are tested by advancing the
 * clock.
 */
#include "news_notification_fixture.h"
#include "stored_news.h"

namespace bl::ipm {
namespace {

using namespace std::chrono_literals;
using namespace product_platform::ipm::notification_center;
using testing::ElementsAre;

struct NewsNotificationTest : NewsNotificationFixture {
    // Writes each call as one line: the source, then SID, colon and unread count for each user,
    // with "!" if that user has read everything. The any_cast throws if an entry has another type.
    struct Center final : tuva::Implements<INotificationCenter>, Log {
        result_t SetNotifications(std::uint32_t source, const std::vector<std::any>& notifications) override {
            std::string line = std::to_string(source);
            for (const std::any& any : notifications) {
                const auto& one = std::any_cast<const IpmNewsNotification&>(any);
                line += " " + std::string(*one.userSid) + ":" +
                        std::to_string(Cast<UnreadNewsSummary>(one.payload).unread) +
                        (one.allRead ? "!" : "");
            }
            return Add(line), sOk;
        }
    };

    // Publishing alone goes unnoticed, so the engine also tells its subscribers, and Settle lets
    // the logic finish before the queues are checked.
    void Update(tuva::vector_t<NewsItem> items) {
        Publish(std::move(items));
        engine->Tell();
        Settle();
    }
    std::string Balloons(UiSessionId ui = kFirst) { return Settle(), PopBalloons(ui); }
    std::string Windows(UiSessionId ui = kFirst, std::uint32_t activeWindows = 0) {
        return Settle(), PopWindows(ui, activeWindows);
    }
};

TEST_F(NewsNotificationTest, SendsBalloonsOnlyWhenMoreNewsIsUnread) {
    Connect(kFirst, kAnna);  // before the logic is created
    Publish({{.contentId = "a"}, {.contentId = "b"}});
    StartDelayed();
    EXPECT_EQ(Balloons(), "a b; ");
    // The same two unread items bring no new balloon. A third one does, and that balloon lists all
    // three again, not just c.
    Update({{.contentId = "a"}, {.contentId = "b"}});
    EXPECT_EQ(Balloons(), "");
    Update({{.contentId = "a"}, {.contentId = "b"}, {.contentId = "c"}});
    EXPECT_EQ(Balloons(), "a b c; ");

    Connect(kSecond, kBert);
    EXPECT_EQ(Balloons(kSecond), "a b c; ");
    // Reading a and b removes nothing while c is unread. Only the last read withdraws the balloon,
    // by a tag that ends in the user's SID.
    for (const char* id : {"a", "b"}) Read({.contentId = id});
    Settle();
    EXPECT_THAT(screens->removed.Take(), ElementsAre());
    Read({.contentId = "c"});
    Settle();
    EXPECT_THAT(screens->removed.Take(), ElementsAre("HasUnreadNewsToastS-1-5-21-1"));
    EXPECT_EQ(Balloons(), "");
}

TEST_F(NewsNotificationTest, ResendsBalloonsThatWereNotShown) {
    Publish({{.contentId = "a"}});
    StartDelayed();
    Connect(kFirst, kAnna);
    Settle();
    // The balloon was queued but never popped, so reconnecting sends it again, once. After it has
    // been popped, reconnecting brings nothing.
    Disconnect(kFirst, kAnna);
    Connect(kFirst, kAnna);
    EXPECT_EQ(Balloons(), "a; ");
    Disconnect(kFirst, kAnna);
    Connect(kFirst, kAnna);
    EXPECT_EQ(Balloons(), "");

    // The balloon is forgotten after 1000 others.
    const Balloon other{.params = tuva::any_struct_t(NewsBalloonItem())};
    // Only the events count here; these balloons never enter the queue. Unchanged news would
    // normally bring no balloon, so the one below shows that the earlier one was forgotten.
    for (int i = 0; i < 1000; ++i) Fire(&IBalloonPoppedEvent::OnBalloonPopped, other, nullptr);
    Update({{.contentId = "a"}});
    EXPECT_EQ(Balloons(), "a; ");
}

TEST_F(NewsNotificationTest, SendsNewsToOneUserInterfacePerUser) {
    StartDelayed();
    Connect(kFirst, kAnna);
    Connect(kSecond, kAnna);
    Update({{.contentId = "a"}});
    // Both user interfaces belong to the same user, and only the one connected first gets the
    // balloon.
    EXPECT_EQ(Balloons(kSecond), "");
    EXPECT_EQ(Balloons(), "a; ");
    Disconnect(kSecond, kAnna);
    // Item b replaces a, so the number of unread items stays at one and no balloon follows.
    Update({{.contentId = "b"}});
    EXPECT_EQ(Balloons(), "");
}

TEST_F(NewsNotificationTest, DelaysNewsDuringSilentMode) {
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason::SilentUpdate);
    Connect(kFirst, kAnna);
    StartDelayed();
    Update({{.contentId = "a"}, {.contentId = "urgent", .isAutoOpen = true}});
    // Neither queue gives out anything yet. The order in which + evaluates the two calls is
    // unspecified, which does no harm as both must be empty.
    EXPECT_EQ(Balloons() + Windows(), "");
    // Silent mode ends one hour after the silent update, and the held news then arrives without
    // another Tell.
    Advance(1h);
    EXPECT_EQ(Balloons(), "a; ");
    EXPECT_EQ(Windows(), "urgent ");
}

TEST_F(NewsNotificationTest, OpensUrgentNewsHourlyUntilItIsRead) {
    Connect(kFirst, kAnna);
    Publish({});
    StartDelayed();
    // Two urgent items arrive together, but only one window opens per hour, and they bring no
    // balloon.
    Update({{.contentId = "a", .isAutoOpen = true}, {.contentId = "b", .isAutoOpen = true}});
    EXPECT_EQ(Windows(), "a ");
    EXPECT_THAT(told->Take(), ElementsAre("1 a"));
    EXPECT_EQ(Balloons(), "");
    // Reading a doesn't bring b forward: it opens after the full hour, at 59 + 1 minutes.
    Read({.contentId = "a"});
    Settle();
    Advance(59min);
    EXPECT_EQ(Windows(), "");
    Advance(1min);
    EXPECT_EQ(Windows(), "b ");
    Advance(1h);  // unseen notifications don't pile up
    Advance(1h);
    EXPECT_EQ(Windows(), "b ");
    Read({.contentId = "b"});
    Settle();
    Advance(1h);
    Advance(1h);
    EXPECT_EQ(Windows(), "");
}

TEST_F(NewsNotificationTest, DropsWithdrawnNewsFromTheWindow) {
    enum : std::uint32_t { kNoWindow = 0, kDashboard = 1, kOther = 2 };
    // The queued item a is kept if no window is open or if the dashboard is among them (1 | 2 =
    // 3). With only another window open it is dropped and reported as "25 a". If the engine no
    // longer publishes it, it is dropped as "21 a".
    const struct {
        bool revoked;
        std::uint32_t windows;
        const char* opened;
        std::vector<std::string> told;
    } cases[] = {
        {false, kNoWindow, "a ", {}},
        {false, kDashboard | kOther, "a ", {}},
        {false, kOther, "", {"25 a"}},
        {true, kNoWindow, "", {"21 a"}},
    };
    Connect(kFirst, kAnna);
    StartDelayed();
    for (const auto& [revoked, windows, opened, reported] : cases) {
        Publish({{.contentId = revoked ? "other" : "a", .ignoreUserSettings = true}});
        Get<IUINotificationQueue>()->Push(tuva::any_struct_t(GenericNewsItem{.contentId = "a"}), nullptr, "",
                                          kFirst);
        // Discards earlier reports, so that the comparison below sees only what popping the window
        // caused.
        told->Take();
        EXPECT_EQ(Windows(kFirst, windows), opened);
        EXPECT_EQ(told->Take(), reported);
    }
    engine->contentResult = tuva::eNetworkError;  // the item is shown if the current news is unknown
    Get<IUINotificationQueue>()->Push(tuva::any_struct_t(GenericNewsItem{.contentId = "a"}), nullptr, "",
                                      kFirst);
    EXPECT_EQ(Windows(), "a ");
}

TEST_F(NewsNotificationTest, NotifiesOtherUsersWhenOneUsersMarksAreDamaged) {
    // The stored entry for this user holds no mark data. It is written before the restart so that
    // the new run loads it; this user then gets no balloon, but the other one must.
    Store("IpmUserPreferencesPersistentStorage", "MarkedIpmNews", IpmNewsAllMarksData{{{kAnna, {}}}});
    Restart();
    Connect(kFirst, kAnna);
    Connect(kSecond, kBert);
    Publish({{.contentId = "a"}});
    StartDelayed();
    EXPECT_EQ(Balloons(), "");
    EXPECT_EQ(Balloons(kSecond), "a; ");
}

TEST_F(NewsNotificationTest, MergesBalloonsForTheSameTarget) {
    const auto about = [](UiSessionId ui, tuva::any_struct_t params) {
        return Balloon{.params = std::move(params), .target = ui};
    };
    const tuva::any_struct_t loud(NewsBalloonItem{.silent = false}), silent(NewsBalloonList{.silent = true});
    // Merging changes the first balloon in place, and holding is checked on the result. Silent
    // with loud becomes loud and is no longer held. With another target or another kind of content
    // nothing merges, so the first balloon stays silent and held.
    const struct {
        Balloon first, second;
        bool merges, holds;
    } cases[] = {
        {about(kFirst, silent), about(kFirst, silent), true, true},
        {about(kFirst, silent), about(kFirst, loud), true, false},
        {about(kFirst, silent), about(kSecond, loud), false, true},
        {about(kFirst, silent), about(kFirst, tuva::any_struct_t(UnreadNewsSummary())), false, true},
    };
    for (const auto& [first, second, merges, holds] : cases) {
        Balloon changed = first;
        const auto merged = Hub<IBalloonMergeEvent>()->FirstAnswer(
            std::identity(), &IBalloonMergeEvent::Merge, changed, 2u, second);
        EXPECT_EQ(merged.has_value(), merges);
        EXPECT_EQ(Hub<IBalloonEvent>()
                      ->FirstAnswer(std::identity(), &IBalloonEvent::ShouldHold, changed)
                      .has_value(),
                  holds);
    }
}

TEST_F(NewsNotificationTest, ReportsEveryUsersUnreadNewsToTheNotificationCenter) {
    const auto center = tuva::Make<Center>();
    Put<INotificationCenter>(center);
    Connect(kFirst, kAnna);
    Connect(kSecond, kBert);
    Publish({{.contentId = "a"}});
    // This user reads a before the start, so the report shows one unread item for the first user
    // and "0!" for the second.
    Read({.contentId = "a"}, kBert);
    StartDelayed();
    EXPECT_EQ(center->Take().back(), "6 S-1-5-21-1:1 S-1-5-21-2:0!");
    // Without any news the report names no users at all, instead of listing them with a count of
    // zero.
    Update({});
    EXPECT_EQ(center->Take().back(), "6");
}

TEST_F(NewsNotificationTest, ReportsSilentModeOnlyWhenItChanges) {
    struct Sink final : tuva::Implements<INewsNotificationsEvents>, Log {
        result_t OnShouldShowNewsNotificationsChanged(bool show) override {
            return Add(show ? "on" : "off"), sOk;
        }
    };
    const auto sink = tuva::Make<Sink>();
    Subscribe<INewsNotificationsEvents>(sink.get());
    // The event passes true each time. The first call gives "on" and the second is no change.
    // After the silent update the same event gives "off", because silent mode overrides the flag.
    const auto change = [&] { Fire(&IShouldShowNotificationsEvent::OnShouldShowNotifications, true); };
    change();
    change();
    Fire(&IPostInstallEvent::OnPostInstall, InstallReason::SilentUpdate);
    EXPECT_EQ(Get<INewsNotifications>()->ShouldShowNewsNotifications(), tuva::sFalse);
    change();
    EXPECT_THAT(sink->Take(), ElementsAre("on", "off"));
}

}  // namespace
}  // namespace bl::ipm
