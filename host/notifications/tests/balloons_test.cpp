#include "host/notifications/balloons.h"

#include "testing/product/product_test.h"

namespace host {
namespace {

const std::string kQueued = "The balloon is queued.\n";
const std::string kHello = "Balloon 0x40000 \"hello\" pops up.\n";

using BalloonsTest = ProductTest;

TEST_F(BalloonsTest, ShowsAndRevokesABalloon) {
    Start();
    EXPECT_EQ(Run("balloon hello"), kQueued + kHello);
    EXPECT_EQ(Run("balloon hello revoke"), "Balloon \"hello\" is taken down.\n");
}

struct Weather {
    tuva::string8_t sky;
    TUVA_RECORD(Weather, 0x12345679, sky)
};

TEST_F(BalloonsTest, ShowsTheDescriptionOfARecord) {
    using namespace product_platform;
    console().Get<Balloons>().Describe<Weather>([](const Weather& weather) { return weather.sky; });
    Start();
    tuva::InterfacePtr<IBalloonQueue> queue;
    tuva::Check(Get<IBalloonUiQueue>()->QueryInterface(IBalloonQueue::kIid, queue.PutVoid()));
    tuva::Check(queue->Push(0x40000, tuva::any_struct_t(Weather{"rain"}), 1, {}));
    EXPECT_EQ(Settle(), "Balloon 0x40000 (rain) pops up.\n");
}

TEST_F(BalloonsTest, HoldsBalloonsUntilAUserInterfaceStarts) {
    Start();
    Run("ui off");
    EXPECT_EQ(Run("balloon hello"), kQueued);
    EXPECT_EQ(Run("ui on"), "The user interface is running.\n" + kHello);
}

TEST_F(BalloonsTest, HoldsBalloonsDuringSilentModeUnlessForced) {
    Start();
    Run("silent on");
    Run("clock +30m");
    Restart();
    EXPECT_EQ(Run("silent"), "Silent mode is on.\n");
    EXPECT_EQ(Run("balloon hello"), kQueued);
    EXPECT_EQ(Run("balloon hello force"), kQueued + kHello);
    EXPECT_EQ(Run("clock +30m"), kHello);
    EXPECT_EQ(Run("silent"), "Silent mode is off.\n");
}

TEST_F(BalloonsTest, HoldsBalloonsUntilTheLicenseAgreementIsAccepted) {
    Start();
    Run("eula revoke");
    Restart();
    EXPECT_EQ(Run("balloon hello force"), kQueued);
    EXPECT_EQ(Run("eula accept"), "The license agreement is accepted.\n" + kHello);
}

TEST_F(BalloonsTest, HoldsBalloonsWhileTheUserIsBusy) {
    Start();
    for (const auto& [activity, mode] :
         {std::pair("game", "ProductGamingMode"), {"fullscreen", "ProductFullDndMode"}}) {
        Run(std::string("busy ") + activity);
        EXPECT_THAT(Traces(), HasSubstr(std::string(mode) + " appeared"));
        EXPECT_EQ(Run("balloon hello"), kQueued);
        EXPECT_EQ(Run("busy off"), "The product may disturb the user.\n" + kHello);
    }
    Run("ui off");
    EXPECT_EQ(Run("busy game"), "busy: this command needs the user interface; \"ui on\" starts it\n");
}

}  // namespace
}  // namespace host
