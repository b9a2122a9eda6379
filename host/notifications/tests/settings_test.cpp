#include "testing/product/product_test.h"

namespace host {
namespace {

struct NotificationChoicesTest : ProductTest {
    bool PopsUp() { return Run("balloon hello").find("pops up") != std::string::npos; }
};

TEST_F(NotificationChoicesTest, HidesANotificationUntilTheReset) {
    Start();
    EXPECT_EQ(Run("notifications"), "Notifications are on; 0 are hidden.\n");
    EXPECT_EQ(Run("notifications hide 0x40000"), "Notifications are on; 1 is hidden.\n");
    EXPECT_FALSE(PopsUp());
    Restart();
    EXPECT_EQ(Run("notifications hide 0x400DF"), "Notifications are on; 2 are hidden.\n");
    EXPECT_THAT(Run("notifications hide 0x12345"), HasSubstr("unknown notification 0x12345"));
    EXPECT_FALSE(PopsUp());
    EXPECT_THAT(Run("notifications reset"),
                AllOf(HasSubstr("Notifications are on; 0 are hidden.\n"), HasSubstr("Balloon 0x400d7 ")));
    EXPECT_TRUE(PopsUp());
}

TEST_F(NotificationChoicesTest, TurnsAllNotificationsOffAndOn) {
    Start();
    EXPECT_EQ(Run("notifications off"), "Notifications are off; 0 are hidden.\n");
    EXPECT_FALSE(PopsUp());
    Restart();
    EXPECT_FALSE(PopsUp());
    Run("notifications on");
    EXPECT_TRUE(PopsUp());
}

}  // namespace
}  // namespace host
