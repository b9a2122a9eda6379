/*
 * Tests how the product and the partner suite find, follow and lose each other across
 * installation, restarts, crashes, reboots and removal, and what they tell each other while
 * connected. The tests act through console commands and directly on `Suite`, then check the
 * printed text, the traces or the product's interfaces. Work that continues on other threads must
 * settle before its effect is checked.
 */
#include <future>

#include "bl/notifications/quiet_modes.h"
#include "bl/partner/bundle_info.h"
#include "bl/vpn_features/product_settings.h"
#include "host/partner/installation.h"
#include "host/partner/suite.h"
#include "ostrel/records/bl_settings.h"
#include "testing/fake_product_features.h"
#include "testing/product/product_test.h"
#include "tuva/host/settings_modifier.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace host::partner {
namespace {

using namespace std::chrono_literals;
using namespace vesp;
using tuva::InterfacePtr;
using vx_product::id;

constexpr char kConnected[] = "The partner suite is installed (hux, en-US) and connected.\n";
constexpr char kStopped[] =
    "The partner suite is installed (hux, en-US), not connected: its service is stopped.\n";

struct PartnerTest : ProductTest {
    // The suite is installed first, so it is already there when the product starts.
    void StartWithSuite() {
        Install(world, id::Hux);
        Start();
    }
    Suite& suite() { return world.Get<Suite>(); }
    // `CallProduct` waits for the answer, so the payload and its temporary view last for the whole
    // call.
    template <class Payload>
    tuva::result_t Send(SuiteEvent event, const Payload& payload) {
        return suite().CallProduct([&](IVespFacade& product) {
            return product.OnCompoundEvent(event, tuva::any_struct_t(payload).view());
        });
    }
};

TEST_F(PartnerTest, FollowsTheSuiteFromInstallationToRemoval) {
    Start();
    EXPECT_EQ(Run("partner"), "The partner suite is not installed.\n");
    EXPECT_THAT(Run("partner open 1"), HasSubstr("isn't installed"));
    EXPECT_EQ(Run("products add Hux"), "Hux: Installed\nVesp: Installed\n");
    EXPECT_EQ(Run("partner"), kConnected);
    Restart();
    EXPECT_EQ(Run("partner"), kConnected);
    EXPECT_EQ(Run("partner stop"), kStopped);

    Run("events");
    // The command waits for time to pass, so it needs its own thread while this one moves the
    // machine's clock. Half a second takes 50 steps of 10 ms.
    auto opened = std::async(std::launch::async, [&] { console().Run("partner open 1"); });
    std::string said = Await("Partner suite: connected.");
    // The product checks the service again after half a second.
    while (opened.wait_for(1ms) != std::future_status::ready) machine.clock().Advance(10ms);
    // The text may arrive before or after the command has ended, so both outputs are searched.
    EXPECT_THAT(said + Settle(), HasSubstr("The partner suite opens window 1.\n"));
    EXPECT_THAT(Run("partner open x"), HasSubstr("expected the number"));

    EXPECT_THAT(Run("products remove Hux"), HasSubstr("Partner suite: disconnected."));
    EXPECT_FALSE(machine.files().Exists(FolderOf(id::Hux)));
    Run("clock +5m");
    Restart();
    Run("products add Velto");  // also compatible with the product
    EXPECT_EQ(Run("partner"), "The partner suite is not installed.\n");
    // One registration each for the installation, the restart, and the start of the stopped suite
    // by `partner open 1`. After the removal there is none.
    EXPECT_EQ(suite().log().registrations, 3);
}

// The first world is gone before the product starts, so the suite must be found through what its
// installation has left behind.
TEST_F(PartnerTest, FindsTheSuiteFromAnEarlierRunOfTheProgram) {
    {
        World earlier;
        Install(earlier, id::Hux);
        earlier.Get<Suite>().Stop();
    }
    Start();
    EXPECT_EQ(Run("partner"), kConnected);
    EXPECT_THAT(Traces(), HasSubstr("product_metainfo\tCreating"));  // written through the suite's tracer
}

// Restarting the product alone must leave the suite stopped, because `Boot` does nothing until
// `NoteReboot` has cleared `booted_`.
TEST_F(PartnerTest, StartsAStoppedSuiteAfterAReboot) {
    StartWithSuite();
    Run("partner stop");
    Restart();
    EXPECT_EQ(Run("partner"), kStopped);
    Run("reboot");
    Restart();
    EXPECT_EQ(Run("partner"), kConnected);
}

TEST_F(PartnerTest, StoresTheBundleType) {
    StartWithSuite();
    // Differs from the expected 1, so the check fails if the provider leaves it untouched.
    std::uint32_t type = 0;
    EXPECT_EQ(Get<IVpnBundleInfoProvider>()->GetBundleProductType(type), tuva::sOk);
    EXPECT_EQ(type, 1);
    EXPECT_EQ(Get<IVpnBundleInfoProvider>()->CheckHuxTier(), tuva::sOk);
}

TEST_F(PartnerTest, ReceivesTheSuitesSignIn) {
    StartWithSuite();
    const auto tell = [](IVespFacade& product) { return product.OnEvent(SuiteEvent::TolkConnected); };
    EXPECT_EQ(suite().CallProduct(tell), tuva::sOk);
    // The result above shows only that the call succeeded; the trace shows that the product
    // recognized the event.
    EXPECT_THAT(Traces(), HasSubstr("Other product connected to TOLK"));
}

TEST_F(PartnerTest, OffersTheSuiteTwoRegions) {
    StartWithSuite();
    Run("locations");
    tuva::vector_t<tuva::string8_t> regions;
    // Runs on another thread, but `CallProduct` waits for it, so `regions` can be read afterwards.
    // A failed `Check` comes back as an exception in the test.
    const auto ask = [&](IVespFacade& product) {
        InterfacePtr<IVpnCapability> capability;
        tuva::Check(product.GetCapabilityInfo(capability.Put()));
        return capability->GetAvailableRegions(regions);
    };
    EXPECT_EQ(suite().CallProduct(ask), tuva::sOk);
    EXPECT_THAT(regions, testing::ElementsAre("de", "us"));
}

TEST_F(PartnerTest, FollowsTheSuitesQuietModeUntilItStops) {
    // Collects what the test compares: whether there is an important activity, then the light and
    // the full setting.
    const auto quiet = [&] {
        ost::cBLSettings settings;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo("Product", settings), ost::sOk);
        const bool busy = Get<product_platform::IUserActivities>()->HasImportantActivity(
            product_platform::UiSessionId::Any);
        return std::tuple<bool, int, int>(busy, settings.useLightDnd, settings.useFullDnd);
    };
    StartWithSuite();
    // The ways to end the quiet mode: an orderly stop, a crash followed by a minute of silence, a
    // crash with an immediate new start, and a crash followed by removal. The removal must come
    // last, because the other rounds need an installed suite.
    const std::function<void()> ends[] = {
        [&] { suite().Stop(); },
        [&] { suite().Vanish(), Run("clock +1m"); },
        [&] { suite().Vanish(), suite().Start(); },
        [&] { suite().Vanish(), Run("products remove Hux"); },
    };
    for (const auto& end : ends) {
        // Adds the index of the ending, 0 to 3, to a failure message.
        SCOPED_TRACE(&end - ends);
        // Does nothing if the suite is still running, as in the first round and after the ending
        // that starts it again.
        suite().Start();
        Run("partner busy on");
        EXPECT_EQ(Send(SuiteEvent::DndModeSettings, DndModeSettings{7, 0}), tuva::sOk);
        EXPECT_EQ(quiet(), std::tuple(true, 1, 0));
        // Each ending begins from {0, 0}. Afterwards the activity must be gone and both settings
        // back at 1, whatever the suite has sent last.
        EXPECT_EQ(Send(SuiteEvent::DndModeSettings, DndModeSettings{0, 0}), tuva::sOk);
        end();
        Settle();
        EXPECT_EQ(quiet(), std::tuple(false, 1, 1));
    }

    Run("products add Hux");
    EXPECT_EQ(Send(SuiteEvent::DndModeSettings, DndModeSettings{0, 0}), tuva::sOk);
    // Here the suite disappears while the product isn't running, so no event can report it. The
    // product must drop the suite's last setting when it starts again.
    Stop();
    Remove(world, id::Hux);
    Start();
    Settle();
    EXPECT_EQ(quiet(), std::tuple(false, 1, 1));
}

TEST_F(PartnerTest, TellsTheSuiteWhatTheProductBlocks) {
    // Asks both questions in one call. `sFalse` is a success code that means no, so the tests
    // compare exact results.
    const auto answers = [&] {
        std::pair<tuva::result_t, tuva::result_t> both;
        std::ignore = suite().CallProduct([&](IVespFacade& product) {
            const InterfacePtr facade(&product);
            both = {facade.As<IAntiBannerQuery>()->IsAntiBannerEnabled(),
                    facade.As<IAntiTrackingQuery>()->IsAntiTrackingEnabled()};
            return tuva::sOk;
        });
        return both;
    };
    StartWithSuite();
    const auto features = tuva::Make<FakeProductFeatures>("AntiBanner", "AntiTracking");
    host().locator->Add<product_platform::IProductFeatureProvider>(features);
    const auto choose = [&](bool banners, bool tracking) {
        tuva::Check(tuva::ModifyServiceSettings<ProductSettings>(
            *host().services, ProductSettingsClsid, [&](ProductSettings& settings) {
                settings.antiBannerEnabled = banners, settings.antiTrackingEnabled = tracking;
            }));
        // Gives the product time to take up the changed settings.
        Settle();
    };
    choose(true, false);
    EXPECT_EQ(answers(), std::pair(tuva::sOk, tuva::sFalse));
    choose(true, true);
    // The banner setting stays on, but the feature is gone. The answer must change from `sOk` to
    // `sFalse`, because it depends on both.
    features->enabled.erase("AntiBanner");
    EXPECT_EQ(answers(), std::pair(tuva::sFalse, tuva::sOk));
}

}  // namespace
}  // namespace host::partner
