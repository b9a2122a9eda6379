// Fixture with the real logics between the user's settings and the host's VPN client.
#pragma once

#include "bl/agreements/acceptance_events.h"
#include "bl/core/product_features.h"
#include "bl/features/feature_flags.h"
#include "bl/partner/hux_facade_events.h"
#include "bl/vpn/current_provider.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/provider_mode.h"
#include "bl/vpn/tunnel_settings.h"
#include "bl/vpn/vpn_connection.h"
#include "servers_fixture.h"
#include "testing/fake_host_flags.h"
#include "testing/product_settings_test.h"

namespace bl::features {
// These records are only declared here and defined elsewhere, so a test binary using this fixture
// must link the definitions. The fixture's constructor takes their addresses to register the
// logics.
extern const product_platform::LogicRegistryRecord kProductFeatureProvider, kFeatureFlags;
}
namespace bl::vpn_features {
extern const product_platform::LogicRegistryRecord kVpnStatementProvider, kVespBasedFeaturesProvider,
    kProductFeaturesVpnProviderRestrictor, kAntiBannerStateProvider, kAntiTrackingStateProvider;
}

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kVpnConnection, kLocationsProvider, kCurrentVpnProvider,
    kVpnTrafficLeakPrevention, kVpnConnectionSettingsProvider, kVpnProtocolSettingsProvider,
    kVpnDnsServerSettingsProvider, kVpnMtuSettingsProvider, kVpnProtocolAvailabilityProvider,
    kSplitTunnelingSettingsProvider, kProtectionFeaturesProvider;

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using licensing::agreements::IAcceptanceFactChangedEvent;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using vpn_client_facade::VpnProvider;
using enum VpnProvider;
using ClientSettings = vpn_client_facade::ConnectionSettings;

// Answers every request with eNotReady and leaves the output pointer untouched, so logics that ask
// for the facade find a provider but get no facade from it.
struct NoSuite final : tuva::Implements<IHuxFacadeProvider> {
    result_t GetFacade(InterfacePtr<IHuxFacade>&) override { return tuva::eNotReady; }
};

// Runs the registered logics against fakes that the test controls. The constructor puts the fakes
// and event sources in place, then creates the logics. After that, a test changes a fake's state
// or fires an event through the helpers, most of which also call Settle(), and checks what the
// logics make of it.
struct VpnLogicsTest : ProductSettingsTest {
    VpnLogicsTest() {
        // Set before any logic is created, so one that reads the product type on creation already
        // sees this value.
        environment->Set(u"ProductType", u"vesp");
        // All four statements start as declined. A test that needs one accepted has to call
        // Answer() with its id.
        for (const char* id :
             {"PangoVpnStatement", "RuvuVpnStatement", "SdWanRuVpnStatement", "SdWanGlobalVpnStatement"})
            consent->Answer(id, false);
        consent->allowedFeatures = {0x440393A6};
        // One object is put under both interfaces, so agreement answers and allowed features come
        // from the same fake.
        Put<agreements::IAgreementsService>(consent);
        Put<licensing::agreements::IFeatureAllowedChecker>(consent);
        Put<tuva::IVpnServiceClient>(client);
        Put<tuva::IHostFeatureFlags>(flags);
        Put<IProductLocaleManager>(locale);
        Put<IHuxFacadeProvider>(tuva::Make<NoSuite>());
        // Decide(), Answer() and SetFlags() fire through three of the event interfaces put here.
        PutEvents<IHuxVespFacadeConnectionEvents>();
        PutEvents<network_state_provider::INetworkStateEvents>();
        PutEvents<IInternetStateEvents>();
        PutEvents<IAcceptanceFactChangedEvent>();
        PutEvents<IVpnProviderModeRequesterEvents>();
        PutEvents<tuva::IHostFeatureFlagsEvents>();
        using namespace vpn_features;
        // The list holds pointers because an initializer list copies its elements, and Register()
        // should receive the original records.
        for (const auto* record : {&features::kProductFeatureProvider,
                                   &features::kFeatureFlags,
                                   &kVpnStatementProvider,
                                   &kVespBasedFeaturesProvider,
                                   &kProductFeaturesVpnProviderRestrictor,
                                   &kProtectionFeaturesProvider,
                                   &kAntiBannerStateProvider,
                                   &kAntiTrackingStateProvider,
                                   &kInfraRequestErrorPublisher,
                                   &kVpnClientFacade,
                                   &kVpnConnection,
                                   &kLocationsProvider,
                                   &kCurrentVpnProvider,
                                   &kVpnTrafficLeakPrevention,
                                   &kVpnConnectionSettingsProvider,
                                   &kVpnProtocolSettingsProvider,
                                   &kVpnDnsServerSettingsProvider,
                                   &kVpnMtuSettingsProvider,
                                   &kVpnProtocolAvailabilityProvider,
                                   &kSplitTunnelingSettingsProvider})
            Register(*record);
        // Must follow every Put, PutEvents and Register above: a record registered later would
        // miss this call, and a logic may look for its dependencies while being created.
        container().CreateAllRegistered();
        client->Change([](host::VpnSetup& setup) { setup.connectMs = 0; });
    }

    // Only fires the event, without settling, so a test can act or check before the pending work
    // is run. Use() is the variant that settles.
    void Decide(KnownVpnProvider provider) {
        Fire(&IVpnProviderModeRequesterEvents::OnVpnProviderModeChanged, VpnProviderMode{provider});
    }
    void Use(VpnProvider provider) {
        Decide(provider);
        Settle();
    }
    // The answer is stored before the event is fired, so a handler that asks the fake back sees
    // the new value. The event is given just the statement id; accepted is not passed in it.
    void Answer(const char* statement, bool accepted) {
        consent->Answer(statement, accepted);
        Fire(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
             agreements::AgreementAcceptanceFact{.agreementId = statement});
        Settle();
    }
    // Replaces the whole table, so flags from an earlier call are gone unless they are passed
    // again. As in Answer(), the state changes before the event.
    void SetFlags(FakeHostFlags::Table table) {
        flags->table = std::move(table);
        Fire(&tuva::IHostFeatureFlagsEvents::FeatureFlagsUpdated);
        Settle();
    }
    // Called for its side effect: both requests are made, their results and lists are dropped, and
    // Settle() then runs the work they started.
    void LearnLocations() {
        Locations unused;
        std::ignore = Get<ILocationsProvider>()->GetLocations(unused);
        std::ignore = Get<ILocationsProvider>()->GetProxyLocations(unused);
        Settle();
    }
    // A failed GetSettings() is recorded by EXPECT_EQ but does not stop the test, so the caller
    // still receives the settings as they were left. ASSERT_EQ would not compile here, since it
    // needs a function returning void.
    ClientSettings SettingsFor(const ConnectionSettings& request = {}) {
        ClientSettings settings;
        EXPECT_EQ(Get<IVpnConnectionSettingsProvider>()->GetSettings(request, settings), sOk);
        return settings;
    }

    // Built from the base class's timer and pools, which must therefore be set by the time the
    // base constructor ends. These four members are ready before the constructor body uses them.
    // The pointers are const, but the fakes behind them stay changeable.
    const InterfacePtr<host::VpnClient> client = tuva::Make<host::VpnClient>(*timer, *pools);
    const InterfacePtr<FakeAgreements> consent = tuva::Make<FakeAgreements>("Eula");
    const InterfacePtr<FakeHostFlags> flags = tuva::Make<FakeHostFlags>();
    const InterfacePtr<Locale> locale = tuva::Make<Locale>();
};

}  // namespace bl::vpn
