#include "bl/vpn_features/protection_states.h"

#include "bl/core/lifecycle.h"
#include "bl/core/living_logics.h"
#include "bl/partner/hux_facade_events.h"
#include "testing/fake_product_features.h"
#include "testing/product_settings_test.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kAntiBannerStateProvider, kAntiTrackingStateProvider;

namespace {

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

struct Suite final : tuva::Implements<IHuxFacadeProvider, IHuxFacade> {
    result_t GetFacade(InterfacePtr<IHuxFacade>& facade) override {
        if (connected) facade = InterfacePtr<IHuxFacade>(this);
        return connected ? sOk : tuva::eNotReady;
    }
    result_t GetAntiBannerState(HuxAntiBannerState& now) override {
        return now = HuxAntiBannerState{state}, result;
    }
    result_t GetAntiTrackingState(HuxAntiTrackingState& now) override {
        return now = HuxAntiTrackingState{state}, result;
    }
    result_t GetAntiBannerSubscriptionIface(InterfacePtr<IHuxAntiBannerSubscription>& source) override {
        return source = banners, result;
    }
    result_t GetAntiTrackingSubscriptionIface(InterfacePtr<IHuxAntiTrackingSubscription>& source) override {
        return source = trackers, result;
    }
    result_t GetTierInfo(std::uint32_t&, std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t IsProtectionRunning(bool&) override { return tuva::eNotImplemented; }
    result_t Navigate(std::uint32_t) override { return tuva::eNotImplemented; }
    result_t NotifyEvent(HuxEvent) override { return tuva::eNotImplemented; }

    void Set(std::uint32_t both) {
        state = both;
        banners->Fire(&IHuxAntiBannerEvents::OnAntiBannerStateChanged);
        trackers->Fire(&IHuxAntiTrackingEvents::OnAntiTrackingStateChanged);
    }

    bool connected = false;
    std::uint32_t state = 2;
    result_t result = sOk;
    InterfacePtr<host::Events<IHuxAntiBannerEvents>> banners =
        tuva::Make<host::Events<IHuxAntiBannerEvents>>();
    InterfacePtr<host::Events<IHuxAntiTrackingEvents>> trackers =
        tuva::Make<host::Events<IHuxAntiTrackingEvents>>();
};

struct Listener final : tuva::Implements<IAntiBannerStateProviderEvents> {
    result_t OnProtectionStateChanged(AntiBannerState state) override { return told.push_back(state), sOk; }
    std::vector<AntiBannerState> told;
};

struct ProtectionStatesTest : ProductSettingsTest {
    ProtectionStatesTest() {
        Put<IHuxFacadeProvider>(suite);
        Put<IProductFeatureProvider>(features);
        PutEvents<IHuxVespFacadeConnectionEvents>();
        PutEvents<IProductFeatureProviderEvents>();
        Register(kAntiBannerStateProvider);
        Register(kAntiTrackingStateProvider);
        Subscribe<IAntiBannerStateProviderEvents>(listener.get());
        EXPECT_EQ(States(), "Disabled Disabled");
    }
    void Connect() {
        suite->connected = true;
        Fire(&IHuxVespFacadeConnectionEvents::OnFacadeConnected, suite.get());
    }
    void Disconnect() {
        suite->connected = false;
        Fire(&IHuxVespFacadeConnectionEvents::OnFacadeDisconnected);
    }
    void SetBoth(bool on) {
        Change([&](auto& settings) { settings.antiBannerEnabled = settings.antiTrackingEnabled = on; });
    }
    // Returns the anti-banner and anti-tracking states, each with "+" if its setting is on.
    std::string States() {
        AntiBannerState banner{};
        AntiTrackingState tracking{};
        tuva::Check(Get<IAntiBannerStateProvider>()->GetState(banner));
        tuva::Check(Get<IAntiTrackingStateProvider>()->GetState(tracking));
        return std::string(GetName(banner)) + (Settings().antiBannerEnabled ? "+ " : " ") +
               std::string(GetName(tracking)) + (Settings().antiTrackingEnabled ? "+" : "");
    }
    std::vector<AntiBannerState> Told() { return Settle(), std::exchange(listener->told, {}); }

    const InterfacePtr<Suite> suite = tuva::Make<Suite>();
    const InterfacePtr<FakeProductFeatures> features =
        tuva::Make<FakeProductFeatures>("AntiBanner", "AntiTracking");
    const InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST_F(ProtectionStatesTest, FollowsTheSettingsIfTheFeatureIsEnabled) {
    SetBoth(true);
    Change([](auto& settings) { settings.autoRun = false; });
    EXPECT_EQ(States(), "Enabled+ Enabled+");

    Connect();
    features->enabled.erase("AntiBanner");
    Fire(&IProductFeatureProviderEvents::OnFeaturesStatusChanged,
         tuva::vector_t<FeatureStatusChange>{{"AntiBanner"}});
    EXPECT_EQ(States(), "Disabled+ Enabled+");
    EXPECT_THAT(Told(), ElementsAre(AntiBannerState::Enabled, AntiBannerState::Disabled));
}

TEST_F(ProtectionStatesTest, FollowsThePartnerSuiteTenSecondsAfterItConnects) {
    Connect();
    Advance(9999ms);
    EXPECT_EQ(States(), "Disabled Disabled");
    Advance(1ms);
    EXPECT_EQ(States(), "EnabledByDov+ MonitorByDov");
    EXPECT_THAT(Told(), ElementsAre(AntiBannerState::EnabledByDov));
    EXPECT_THAT(Traces(), HasSubstr("Hux anti-abnner state is Enabled"));

    const std::pair<std::uint32_t, const char*> kCases[] = {{0, "Enabled+ Enabled+"},
                                                            {1, "DisabledByDov DisabledByDov"},
                                                            {7, "Disabled Disabled"},
                                                            {3, "Disabled EnabledByDov+"}};
    for (const auto& [state, states] : kCases) {
        SetBoth(false);
        suite->state = state;
        SetBoth(true);
        suite->Set(state);
        EXPECT_EQ(States(), states);
    }
    Disconnect();
    EXPECT_EQ(States(), "Disabled Enabled+");
    suite->connected = true;
    suite->Set(2);
    EXPECT_EQ(States(), "Disabled Enabled+");
}

TEST_F(ProtectionStatesTest, FollowsTheSettingsWhenThePartnerSuiteFails) {
    Connect();
    suite->result = tuva::eNotSupported;
    SetBoth(true);
    Advance(10s);
    EXPECT_EQ(States(), "Enabled+ Enabled+");

    Connect();  // subscribing fails
    suite->result = sOk;
    suite->Set(1);
    Advance(10s);
    EXPECT_EQ(States(), "Enabled+ Enabled+");
}

TEST_F(ProtectionStatesTest, IgnoresThePartnerSuiteOnceTheProductStops) {
    Connect();
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Connect();
    Advance(10s);
    suite->Set(2);
    EXPECT_EQ(States(), "Disabled Disabled");
    const auto living = context->living;
    Stop();
    EXPECT_EQ(living->Count(), 0u);
}

}  // namespace
}  // namespace bl::vpn_features
