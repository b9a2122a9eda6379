#include <thread>

#include "news_notification_fixture.h"

namespace bl::ipm {
namespace {

using NewsThreadsTest = NewsNotificationFixture;

// Two users read news and change their settings, while new content arrives and silent mode ends.
TEST_F(NewsThreadsTest, MarksAllNewsAsReadDuringConcurrentChanges) {
    constexpr int kItems = 25;
    StartDelayed();
    std::atomic<bool> published = false;
    const auto user = [&](UiSessionId ui, const char* sid) {
        Connect(ui, sid);
        for (bool last = false; !last;) {
            last = published;
            PopBalloons(ui);
            PopWindows(ui);
            tuva::vector_t<GenericNewsItem> news;
            EXPECT_EQ(Provider(sid)->GetNews(news), sOk);
            for (const GenericNewsItem& item : news)
                if (!item.isRead) Read(item, sid);
            EXPECT_EQ(Preferences(sid)->SetUserSettings({}), sOk);
        }
        Disconnect(ui, sid);
    };
    {
        const std::jthread anna(user, kFirst, kAnna), bert(user, kSecond, kBert);
        for (int count = 1; count <= kItems; ++count) {
            auto items = Numbered(count);
            items.back().isAutoOpen = true;
            Publish(std::move(items));
            engine->Tell();
            Fire(&IShouldShowNotificationsEvent::OnShouldShowNotifications, true);
            Fire(&IUINotificationDecisionChangedEvent::OnUINotificationDecisionChanged);
        }
        published = true;
    }
    Settle();
    for (const char* sid : {kAnna, kBert}) {
        const std::string listed = Listed(sid);
        EXPECT_EQ(std::ranges::count(listed, '('), kItems) << listed;
    }
}

}  // namespace
}  // namespace bl::ipm
