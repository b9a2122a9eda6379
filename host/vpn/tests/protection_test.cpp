// Tests protection features that the partner suite controls.
#include "bl/vpn_features/protection_states.h"
#include "host/partner/suite.h"
#include "host/vpn/vpn_client.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using namespace vesp;
using testing::ElementsAre;

// The constructor leaves a product that runs on the Pango provider and is connected to a partner
// suite that leads both features.
struct VpnProtectionTest : ProductTest {
    VpnProtectionTest() {
        Start();
        Run("provider Pango");
        Run("set antiTrackingEnabled true");
        // Set before Hux is added, so the product already finds these states when it connects to
        // the suite.
        Lead(HuxAntiBannerState::Enabled, HuxAntiTrackingState::Monitor);
        Run("products add Hux");
        EXPECT_THAT(Run("partner"), HasSubstr("and connected"));
        Run("clock +10s");
    }
    partner::Suite& suite() { return world.Get<partner::Suite>(); }
    void Lead(HuxAntiBannerState banner, HuxAntiTrackingState tracking) {
        suite().Change(
            [&](partner::SuiteSetup& setup) { setup.antiBanner = banner, setup.antiTracking = tracking; });
        Settle();
    }
    // Joins the two names with a space, the anti-banner state first, as in "Disabled Enabled".
    std::string States() {
        AntiBannerState banner{};
        AntiTrackingState tracking{};
        EXPECT_EQ(Get<IAntiBannerStateProvider>()->GetState(banner), tuva::sOk);
        EXPECT_EQ(Get<IAntiTrackingStateProvider>()->GetState(tracking), tuva::sOk);
        return std::string(GetName(banner)).append(" ").append(GetName(tracking));
    }
    // The features are read from the order for a connection, so the old tunnel must go first and a
    // new one must be ordered.
    tuva::vector_t<tuva::string8_t> FeaturesOfNextTunnel() {
        Run("disconnect");
        RunLong("connect");
        return host().Get<VpnClient>().orders().connection.value().protectionFeatures;
    }
};

TEST_F(VpnProtectionTest, TakesOverTheSuitesFeaturesWhenItStops) {
    EXPECT_EQ(States(), "EnabledByDov MonitorByDov");
    // The constructor set antiTrackingEnabled to true, yet the suite's Monitor makes it read false
    // here.
    EXPECT_THAT(Run("set"), HasSubstr("antiTrackingEnabled = false\nantiBannerEnabled = true\n"));
    EXPECT_THAT(FeaturesOfNextTunnel(), ElementsAre());

    EXPECT_EQ(Run("partner blocks tracking"), "The partner suite blocks tracking.\n");
    EXPECT_EQ(States(), "DisabledByDov EnabledByDov");
    // After the stop the product keeps the suite's last states as its own, so the next tunnel has
    // to carry anti-tracking itself.
    Run("partner stop");
    EXPECT_EQ(States(), "Disabled Enabled");
    EXPECT_THAT(FeaturesOfNextTunnel(), ElementsAre("anti-tracking"));
}

TEST_F(VpnProtectionTest, ConnectsAfterTheSuiteVanishes) {
    suite().Vanish();
    // The result is ignored because only connecting without the suite matters here. Two minutes
    // later the product has taken over, and Monitor has become Disabled.
    FeaturesOfNextTunnel();
    Run("clock +2m");
    EXPECT_EQ(States(), "Enabled Disabled");
    EXPECT_THAT(FeaturesOfNextTunnel(), ElementsAre("ad-block"));
}

TEST_F(VpnProtectionTest, StopsWhileWaitingToFollowTheSuite) {
    Restart();
    EXPECT_THAT(Run("partner"), HasSubstr("and connected"));
}

}  // namespace
}  // namespace host
