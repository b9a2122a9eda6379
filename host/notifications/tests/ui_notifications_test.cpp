#include "bl/notifications/ui_notification_queue.h"
#include "bl/vpn_features/notices.h"
#include "bl/vpn_features/user_survey.h"
#include "host/notifications/balloons.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using namespace product_platform;

struct Offer {
    tuva::string8_t text;
    TUVA_RECORD(Offer, 0x12345680, text)
};

struct UINotificationsTest : ProductTest {
    tuva::InterfacePtr<IUINotificationQueue> Queue() {
        tuva::InterfacePtr<IUINotificationQueue> queue;
        tuva::Check(
            Get<IUINotificationClientQueues>()->QueryInterface(IUINotificationQueue::kIid, queue.PutVoid()));
        return queue;
    }
    void Push() {
        Queue()->Push(tuva::any_struct_t(Offer{"half price"}), nullptr, "offer", UiSessionId::Any);
    }
};

TEST_F(UINotificationsTest, ShowsANotificationUntilItIsRemoved) {
    Start();
    Push();
    EXPECT_EQ(Settle(), "Notification Offer opens.\n");
    Queue()->Remove("offer", UiSessionId::Any);
    EXPECT_EQ(Settle(), "Notification \"offer\" is taken down.\n");
}

TEST_F(UINotificationsTest, HoldsNotificationsUntilSilentModeEnds) {
    console().Get<Balloons>().Describe<Offer>([](const Offer& offer) { return offer.text; });
    Start();
    Run("ui off");
    Push();
    Run("silent on");
    EXPECT_EQ(Run("ui on"), "The user interface is running.\n");
    EXPECT_EQ(Run("clock +1h"), "Notification Offer (half price) opens.\n");
}

TEST_F(UINotificationsTest, ShowsNothingWhenNotificationsAreOff) {
    using namespace bl::vpn_features;
    Start();
    Run("notifications off");
    for (const auto& record :
         {tuva::any_struct_t(SurveyMessageBox()), tuva::any_struct_t(SwitchedZephSegmentParams())})
        Queue()->PushOrReplace(record, nullptr, "", UiSessionId::Any);
    EXPECT_EQ(Settle(), "");
}

}  // namespace
}  // namespace host
