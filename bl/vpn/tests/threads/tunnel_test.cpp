/*
 * Checks how the chosen provider, the user's settings, the flags and the accepted statements
 * together determine the features, the client's connection settings and the kill switch. The tests
 * change these inputs through helpers such as `Use`, `Change`, `Decide` and `Answer`, then read
 * the settings computed for a request or the orders that the host's client has received. The logic
 * reacts in tasks of its own, so `Settle` has to run before events or orders are read. In the kill
 * switch tests, the number of connections created tells a rebuilt tunnel from one that was kept.
 * Where the moment matters, a `Jam` holds the client's reports back while the test acts.
 */
#include <future>

#include "bl/vpn/kill_switch.h"
#include "bl/vpn/protection_features.h"
#include "vpn_logics_fixture.h"
#include "winapi/machine/system.h"

namespace bl::vpn {
namespace {

// Implements three event interfaces, but a fixture or test subscribes it to just the one it
// checks, so lines of different kinds don't mix in one log.
struct Listener final : tuva::Implements<ICurrentVpnProviderEvents, IVpnTrafficLeakPreventionEvents,
                                         IVpnProtocolAvailabilityProviderEvents>,
                        Log {
    // Leaves the side without a provider empty: ">RuvuVpn" means that the first provider appeared,
    // "RuvuVpn>" that it went away.
    result_t OnCurrentVpnProviderChanged(KnownVpnProvider before, KnownVpnProvider now) override {
        return Add(std::string(before ? GetName(*before) : "") + ">" + std::string(now ? GetName(*now) : ""));
    }
    result_t OnInternetTrafficBlocked(bool blocked) override { return Add(blocked ? "blocked" : "free"); }
    // Joins the numbers without a separator, so "034" stands for the choices 0, 3 and 4. This is
    // unambiguous as long as each number has one digit.
    result_t OnAvailableProtocolsChanged(const ProtocolChoices& protocols) override {
        std::string numbers;
        for (const ProtocolChoice protocol : protocols) numbers += std::to_string(static_cast<int>(protocol));
        return Add(numbers);
    }
};

// Gives the same answers at each call, so the state of the network doesn't influence the results.
struct Online final : tuva::Implements<INetworkStateProvider> {
    result_t GetNetworkState(NetworkState& state) override { return state = NetworkState::Connected, sOk; }
    result_t GetInternetState(InternetState& state) override { return state = InternetState::Available, sOk; }
};

struct TunnelTest : VpnLogicsTest {
    TunnelTest() { Put<INetworkStateProvider>(tuva::Make<Online>()); }
    Lines Heard() { return Settle(), listener->Take(); }

    const InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

// --- The provider and its features

struct CurrentProviderTest : TunnelTest {
    CurrentProviderTest() { Subscribe<ICurrentVpnProviderEvents>(listener.get()); }
    KnownVpnProvider Current() { return Get<ICurrentVpnProvider>()->GetProvider(); }
    // Returns the names in the order of `GetFeatures`, each followed by a space, so expected texts
    // end with a space and "" means that no feature has this state. For blocked features it also
    // checks that the provider is the sole reason.
    std::string FeaturesThatAre(FeatureState wanted) {
        Settle();
        ProductFeatures names;
        tuva::Check(Get<IProductFeatureProvider>()->GetFeatures(names));
        std::string text;
        for (const ProductFeature& name : names) {
            FeatureStatus status;
            tuva::Check(Get<IProductFeatureProvider>()->GetFeatureStatus(name, status));
            if (status.state != wanted) continue;
            text.append(name).append(" ");
            if (wanted == FeatureState::Blocked)
                EXPECT_THAT(status.reasons, ElementsAre("BlockedByVpnProvider"));
        }
        return text;
    }
};

// Without a chosen provider, the accepted statement decides. The three answers give three changes,
// and deciding for no provider adds none. Nothing is stored, so after the restart Pango has to be
// derived from the statement again.
TEST_F(CurrentProviderTest, UsesTheAcceptedStatementUntilAProviderIsChosen) {
    EXPECT_FALSE(Current());
    Answer("RuvuVpnStatement", true);
    Answer("RuvuVpnStatement", false);
    Answer("PangoVpnStatement", true);
    Decide(std::nullopt);
    EXPECT_THAT(Heard(), ElementsAre(">RuvuVpn", "RuvuVpn>", ">Pango"));
    Restart();
    EXPECT_EQ(Current(), Pango);
    EXPECT_FALSE(Stored<std::uint32_t>("CurrentVpnProvider", "VpnProvider"));

    Subscribe<ICurrentVpnProviderEvents>(listener.get());
    // Of the five decisions only the first `SdWanRu` changes anything: Pango is already current,
    // the second `SdWanRu` is a repetition, and both no provider and the unknown number 40 are
    // ignored. The statement accepted afterwards no longer counts, because a provider has been
    // chosen.
    for (const KnownVpnProvider mode : {KnownVpnProvider(Pango), {SdWanRu}, {SdWanRu}, {}, {VpnProvider{40}}})
        Decide(mode);
    Answer("SdWanGlobalVpnStatement", true);
    EXPECT_THAT(Heard(), ElementsAre("Pango>SdWanRu"));
    EXPECT_EQ(Stored<std::uint32_t>("CurrentVpnProvider", "VpnProvider"), 2u);
}

TEST_F(CurrentProviderTest, RemembersTheProviderAfterARestart) {
    Use(SdWanRu);
    Change([](auto& settings) { settings.killSwitchEnabled = true; });
    Restart();
    // The kill switch serves as a probe: without a provider the feature is unavailable, and the
    // settings would not ask for protection.
    EXPECT_TRUE(SettingsFor().trafficLeakPrevention);

    // The value is replaced while the logics are stopped, so the next start reads it. The number
    // 40 belongs to no known provider and counts as none.
    Stop();
    Store("CurrentVpnProvider", "VpnProvider", std::uint32_t{40});
    Restart();
    EXPECT_FALSE(Current());
}

TEST_F(CurrentProviderTest, BlocksFeaturesThatTheProviderLacks) {
    EXPECT_EQ(FeaturesThatAre(FeatureState::Enabled), "");
    // These three providers lack the same five features, so switching between them must leave the
    // list unchanged.
    for (const VpnProvider other : {RuvuVpn, SdWanRu, SdWanGlobal}) {
        Decide(other);
        EXPECT_EQ(FeaturesThatAre(FeatureState::Blocked),
                  "AntiBanner AntiTracking DNS InfraProfiles ProxyLocations ");
    }
    // Goes to RuvuVpn and back, so the features blocked on the way must become available again.
    // Only the one that Pango itself lacks stays blocked.
    for (const VpnProvider provider : {Pango, RuvuVpn, Pango}) Decide(provider);
    EXPECT_EQ(FeaturesThatAre(FeatureState::Blocked), "AmneziaWG ");
}

TEST_F(CurrentProviderTest, OffersNoAmneziaOnOldWindowsVersions) {
    Use(SdWanGlobal);
    EXPECT_EQ(FeaturesThatAre(FeatureState::Enabled),
              "AmneziaWG KillSwitch PremiumLocations SplitTunneling Wireguard ");
    // The version is set before the restart, so the new logics start with it. The list then
    // differs from the one above by AmneziaWG alone; Wireguard is unaffected.
    machine.facts().SetVersion(6, 3, 9600);
    Restart();
    EXPECT_EQ(FeaturesThatAre(FeatureState::Enabled),
              "KillSwitch PremiumLocations SplitTunneling Wireguard ");
}

// --- Connection settings

TEST_F(TunnelTest, FailsWhenTheLocationOrLocaleIsUnknown) {
    // Without a provider the default request still gets settings, with nothing but the locale
    // filled in. A request that names a location fails at this point, because no locations are
    // known yet.
    EXPECT_EQ(SettingsFor(), ClientSettings{.locale = "en"});
    ClientSettings settings;
    const auto provider = Get<IVpnConnectionSettingsProvider>();
    EXPECT_EQ(provider->GetSettings({.location = "us"}, settings), tuva::eNotInitialized);

    Use(Pango);
    LearnLocations();
    // The last part of this tag ends up in `localeVariant`, the rest in `locale`. Each location
    // name likewise yields two values, a region and an identifier.
    locale->tag = "sr-Latn-RS-x";
    environment->Set(u"AutotestFacadeAssembly", u"1");
    EXPECT_EQ(SettingsFor({.location = "us_New_York", .proxyLocation = "nl_Amsterdam"}),
              (ClientSettings{.outLocationRegion = "us",
                              .outLocationId = "us-nyc",
                              .tuning3 = 120'000,
                              .locale = "sr-Latn-RS",
                              .localeVariant = "x",
                              .hasProxyLocation = true,
                              .proxyLocationRegion = "nl",
                              .proxyLocationId = "nl-ams",
                              .vpnProtocol = VpnProtocol::Wireguard}));
    // There is no fallback for an empty locale: the whole call fails, even for a request without a
    // location.
    locale->tag = "";
    EXPECT_TRUE(Failed(provider->GetSettings({}, settings)));
}

// Losing the settings isn't an error for the caller. The result equals the one without a provider,
// although Pango is in use, and just the trace tells that reading a value failed.
TEST_F(TunnelTest, UsesDefaultsWithoutUserSettings) {
    Use(Pango);
    LoseSettings();
    EXPECT_EQ(SettingsFor(), ClientSettings{.locale = "en"});
    EXPECT_THAT(Traces(), HasSubstr("GetDnsServer(settings.userDnsUrl)),(TUVA_SUCCEEDED(_result)) failed"));
}

TEST_F(TunnelTest, MapsScenariosToTheClientsNumbers) {
    // The index is the scenario and the value is the number that the client must get. For example,
    // scenario 4 gives 12 and scenario 11 gives 6. Several scenarios share 0, so the table can't
    // be read backwards.
    constexpr std::uint32_t kReasons[] = {0, 0,  0, 1, 12, 13, 14, 15, 16, 17, 18,
                                          6, 11, 3, 7, 4,  8,  9,  0,  10, 0};
    for (std::uint32_t scenario = 0; scenario < std::size(kReasons); ++scenario)
        EXPECT_EQ(SettingsFor({.scenario = ConnectionScenario{scenario}}).connectReason, kReasons[scenario]);
}

TEST_F(TunnelTest, OmitsUnavailableProtectionOnRequest) {
    const ConnectionSettings modest{.connectCondition = ConnectCondition::IgnoreUnavailableFeatures};
    client->Change([](host::VpnSetup& setup) { setup.features = {"ad-block"}; });
    Change([](auto& settings) { settings.antiBannerEnabled = settings.antiTrackingEnabled = true; });
    Use(Pango);
    // Asked before `Settle`, so no feature counts as available yet. Afterwards "ad-block" does,
    // the one feature that the client was set up with.
    EXPECT_THAT(SettingsFor(modest).protectionFeatures, IsEmpty());
    Settle();
    EXPECT_THAT(SettingsFor(modest).protectionFeatures, ElementsAre("ad-block"));
    // The default condition asks for both enabled features, whether or not the client has them.
    // With SdWanGlobal the list is empty even so, because that provider blocks both.
    EXPECT_THAT(SettingsFor().protectionFeatures, ElementsAre("anti-tracking", "ad-block"));
    Use(SdWanGlobal);
    EXPECT_THAT(SettingsFor().protectionFeatures, IsEmpty());
}

// Each provider needs its own flag. With the SdWan flag alone, SdWanRu gets "034" and RuvuVpn
// falls back to "3". The second flag adds 4 for RuvuVpn without a change of provider, and Pango
// then returns to "3", since it lacks the feature.
TEST_F(TunnelTest, OffersAmneziaOnlyWithTheProvidersFlag) {
    Subscribe<IVpnProtocolAvailabilityProviderEvents>(listener.get());
    Use(SdWanGlobal);
    EXPECT_THAT(Heard(), ElementsAre("3"));
    SetFlags({{"tolk.vpn.SupportAmneziaWgOnSdWan", "on"}});
    Use(SdWanRu);
    EXPECT_THAT(Heard(), ElementsAre("034"));
    Use(RuvuVpn);  // changes no feature
    EXPECT_THAT(Heard(), ElementsAre("3"));
    SetFlags({{"tolk.vpn.SupportAmneziaWgOnSdWan", "on"}, {"tolk.vpn.SupportAmneziaWgOnRuvuVpn", "on"}});
    Use(Pango);
    EXPECT_THAT(Heard(), ElementsAre("034", "3"));
}

TEST_F(TunnelTest, ReplacesAnUnavailableProtocolWithTheFirstAvailable) {
    using enum VpnProtocol;
    // With this flag SdWanRu offers 0, 3 and 4, so the unavailable choice 1 becomes 0, which is
    // `Auto`. Pango offers just 3, so 0, 4 and the unknown 9 become `Wireguard`. The choice 2 is
    // the exception and gives `Auto` with Pango too.
    SetFlags({{"tolk.vpn.SupportAmneziaWgOnSdWan", "on"}});
    const struct {
        VpnProvider provider;
        std::uint32_t choice;
        VpnProtocol protocol;
    } kCases[] = {
        {SdWanRu, 0, Auto},    {SdWanRu, 1, Auto},    {SdWanRu, 3, Wireguard}, {SdWanRu, 4, AmneziaWG},
        {Pango, 0, Wireguard}, {Pango, 4, Wireguard}, {Pango, 9, Wireguard},   {Pango, 2, Auto},
    };
    for (const auto& [provider, choice, protocol] : kCases) {
        Use(provider);
        Change([&](auto& settings) { settings.protocol = ProtocolChoice{choice}; });
        EXPECT_EQ(SettingsFor().vpnProtocol, protocol) << GetName(provider) << choice;
    }
    EXPECT_THAT(Traces(), HasSubstr("Settings vpn protocol is unavailable, use 3"));
}

// Three conditions must hold: an address is stored, its use is enabled, and the provider has the
// DNS feature. The last step takes away the third, as RuvuVpn lacks that feature.
TEST_F(TunnelTest, UsesTheUsersDnsServerOnlyIfEnabledAndAllowed) {
    Use(Pango);
    Change([](auto& settings) { settings.userDnsServer = "https://dns.example"; });
    EXPECT_EQ(SettingsFor().userDnsUrl, "");
    Change([](auto& settings) { settings.userDnsServerEnabled = true; });
    EXPECT_EQ(SettingsFor().userDnsUrl, "https://dns.example");
    Use(RuvuVpn);
    EXPECT_EQ(SettingsFor().userDnsUrl, "");
}

TEST_F(TunnelTest, TakesTheMtuFromTheInstallationOrTheFlag) {
    // Marks cases in which `GetSize` must fail. It is also the initial value of `size`, so these
    // cases check that a failed call leaves the output untouched. No case expects 1 as a real
    // size.
    constexpr std::uint32_t kFails = 1;
    const struct {
        const char16_t* installed;
        const char* flag;
        // Sizes below 576 give 0, larger ones are capped at 1500. A usable installed value wins
        // over the flag: 1400 stays despite "x", and 100 gives 0 despite the valid flag. An
        // installed "x" or "0" leaves the decision to the flag. The flag "4294968296" is 2^32 +
        // 1000 and must fail instead of wrapping round to 1000.
        std::uint32_t mtu;
    } kCases[] = {
        {u"", nullptr, kFails}, {u"", "", kFails},    {u"", "x1", kFails},     {u"", "4294968296", kFails},
        {u"", "575", 0},        {u"", "576", 576},    {u"x", " +1500b", 1500}, {u"0", "1501", 1500},
        {u"", "-1", 1500},      {u"1400", "x", 1400}, {u"100", "1400", 0},
    };
    for (const auto& [installed, flag, mtu] : kCases) {
        environment->Set(u"WgMtuSize", installed);
        // Without a flag value some other flag is set, so that an absent flag and an empty one are
        // separate cases.
        SetFlags({{flag ? "vesp.bl.WgMtuSize" : "other", flag ? flag : ""}});
        std::uint32_t size = kFails;
        EXPECT_EQ(Failed(Get<IVpnMtuSettingsProvider>()->GetSize(size)), mtu == kFails);
        EXPECT_EQ(size, mtu);
        EXPECT_EQ(SettingsFor().overrideMtu, mtu == kFails ? 0 : mtu);
    }
}

TEST_F(TunnelTest, SplitsTheTunnelOnlyWithAnEnabledApplication) {
    using Split = vpn_client_facade::SplitTunnelingSettings;
    // In each list an application has its own switch, and only enabled ones reach the client, in
    // the user's order: "b" before "a", without "off". If none is left in the list of the current
    // mode, there are no split tunneling settings at all, rather than settings with an empty list.
    Change([](ProductSettings& settings) {
        settings.splitTunnelingEnabled = true;
        settings.splitTunnelingExcludedApps = {{u"b", true}, {u"off", false}, {u"a", true}};
        settings.splitTunnelingIncludedApps = {{u"c", false}};
    });
    EXPECT_FALSE(SettingsFor().splitTunneling);
    Use(Pango);
    EXPECT_EQ(SettingsFor().splitTunneling, (Split{0, {u"b", u"a"}}));
    Change([](auto& settings) { settings.splitTunnelingMode = SplitTunnelingMode::OnlyIncluded; });
    EXPECT_FALSE(SettingsFor().splitTunneling);
    Change([](auto& settings) { settings.splitTunnelingIncludedApps[0].enabled = true; });
    EXPECT_EQ(SettingsFor().splitTunneling, (Split{1, {u"c"}}));
    Change([](auto& settings) { settings.splitTunnelingEnabled = false; });
    EXPECT_FALSE(SettingsFor().splitTunneling);
}

// --- The kill switch

struct KillSwitchTest : TunnelTest {
    KillSwitchTest() { Subscribe<IVpnTrafficLeakPreventionEvents>(listener.get()); }
    // `ASSERT_EQ` returns from this helper only, so after a failure the calling test goes on.
    void Connect(const ConnectionSettings& request = {}) {
        ASSERT_EQ(vpn->ConnectAsync(request), sOk);
        Settle();
    }
    // Counts connections created since the client was made, not existing ones, so each rebuild
    // adds one and a disconnection changes nothing.
    std::uint32_t Tunnels() { return Settle(), client->orders().connectionsCreated; }
    // Needs an earlier connection, because `value()` throws if the client has received no
    // settings.
    ClientSettings Tunnel() { return Settle(), client->orders().connection.value(); }

    const InterfacePtr<IVpnConnectionController> vpn = Get<IVpnConnectionController>();
    const InterfacePtr<IVpnTrafficLeakPreventionSettings> killSwitch =
        Get<IVpnTrafficLeakPreventionSettings>();
};

TEST_F(KillSwitchTest, FailsWhenItsSettingCannotBeStored) {
    // Without a provider the feature is unavailable. The call then fails before it changes the
    // stored setting.
    EXPECT_EQ(Code(killSwitch->SetEnabled(true)), 0x80000061);
    EXPECT_FALSE(Settings().killSwitchEnabled);
    Use(Pango);
    EXPECT_EQ(killSwitch->IsEnabled(), sFalse);
    EXPECT_EQ(killSwitch->SetEnabled(true), sOk);
    EXPECT_EQ(killSwitch->IsEnabled(), sOk);
    EXPECT_EQ(Tunnels(), 0u);

    LoseSettings();
    EXPECT_EQ(killSwitch->SetEnabled(false), tuva::eNotFound);
    EXPECT_EQ(killSwitch->IsEnabled(), tuva::eNotFound);
}

TEST_F(KillSwitchTest, RebuildsTheTunnelWithTheSameLocations) {
    Use(Pango);
    LearnLocations();
    // The first connection, turning the switch on, the forced connection and turning the switch
    // off create one tunnel each, four in all. The last change concerns an unrelated setting and
    // must not add a fifth. Whole settings are compared, so a rebuild that lost a location or
    // proxy location would fail here.
    Connect({.location = "us_New_York", .proxyLocation = ""});
    ClientSettings expected = Tunnel();
    ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    expected.trafficLeakPrevention = true;
    EXPECT_EQ(Tunnel(), expected);

    Connect({.proxyLocation = "nl_Amsterdam", .reconnectCondition = ReconnectCondition::Force});
    expected = Tunnel();
    ASSERT_EQ(killSwitch->SetEnabled(false), sOk);
    expected.trafficLeakPrevention = false;
    EXPECT_EQ(Tunnel(), expected);

    Change([](auto& settings) { settings.autoRun = false; });
    EXPECT_EQ(Tunnels(), 4u);
}

TEST_F(KillSwitchTest, ProtectsAnExistingTunnelOnceTheFeatureIsAvailable) {
    Connect();
    // The setting is on, but without a provider the feature is unavailable, so the first tunnel
    // stays. Choosing Pango makes the feature available and rebuilds the tunnel without any action
    // on the switch itself.
    Change([](auto& settings) { settings.killSwitchEnabled = true; });
    EXPECT_EQ(killSwitch->IsEnabled(), sFalse);
    EXPECT_EQ(Tunnels(), 1u);
    Use(Pango);
    EXPECT_TRUE(Tunnel().trafficLeakPrevention);
    EXPECT_EQ(Tunnels(), 2u);
}

TEST_F(KillSwitchTest, KeepsAProtectedTunnelWhenTheFeatureIsLost) {
    Answer("RuvuVpnStatement", true);
    ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    Connect();
    // Withdrawing the statement takes the feature away. The protected tunnel must survive this and
    // the unrelated change that follows; only turning the setting off replaces it.
    Answer("RuvuVpnStatement", false);
    ASSERT_EQ(killSwitch->IsEnabled(), sFalse);
    Change([](auto& settings) { settings.autoRun = false; });
    EXPECT_EQ(Tunnels(), 1u);
    Change([](auto& settings) { settings.killSwitchEnabled = false; });
    EXPECT_FALSE(Tunnel().trafficLeakPrevention);
}

TEST_F(KillSwitchTest, ConnectsToThePlannedLocationWhenTurnedOff) {
    Use(Pango);
    LearnLocations();
    ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    Connect({.location = "us_New_York"});
    ASSERT_TRUE(client->DropTunnel());
    Connect({.location = "fr", .reconnectCondition = ReconnectCondition::LocationDiffer});
    // The request for "fr" waits for the lost tunnel, so there is still one connection. Turning
    // the switch off needs a new tunnel, which must go to the waiting request's location and not
    // back to "us".
    ASSERT_EQ(Tunnels(), 1u);
    ASSERT_EQ(killSwitch->SetEnabled(false), sOk);
    EXPECT_EQ(Tunnel().outLocationRegion, "fr");
    EXPECT_FALSE(Tunnel().trafficLeakPrevention);
}

TEST_F(KillSwitchTest, ProtectsTheTunnelEvenIfTheLocationChangesMeanwhile) {
    Use(Pango);
    LearnLocations();
    Connect({.location = "us_New_York"});
    {
        // The client's reports wait until this block ends, so the logic learns of the drop and of
        // the rebuilding late. The loop polls the traces, since waiting for all tasks would never
        // end here.
        const Jam jam(*client);
        ASSERT_TRUE(client->DropTunnel());
        ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
        while (Traces().find("Create vpn connection rc") == std::string::npos) std::this_thread::yield();
        // Goes to another location and back, after the rebuilding has begun. The result must be a
        // protected tunnel to the location requested last.
        for (const char* place : {"fr", "us_New_York"})
            EXPECT_EQ(vpn->ConnectAsync(
                          {.location = place, .reconnectCondition = ReconnectCondition::LocationDiffer}),
                      sOk);
    }
    EXPECT_TRUE(Tunnel().trafficLeakPrevention);
    EXPECT_EQ(Tunnel().outLocationId, "us-nyc");
}

TEST_F(KillSwitchTest, DoesNotReconnectIfTheUserDisconnectsMeanwhile) {
    struct Decider final : tuva::Implements<IConnectionDecider> {
        explicit Decider(std::function<void()> meanwhile) : meanwhile(std::move(meanwhile)) {}
        // Is called while the kill switch is reconnecting, which lets the test disconnect at
        // exactly that moment. It returns false, so it isn't the decider that prevents the new
        // tunnel.
        bool ShouldSuppressConnection(const ConnectionSettings&) override { return meanwhile(), false; }
        const std::function<void()> meanwhile;
    };
    Use(Pango);
    Connect();
    const auto decider = tuva::Make<Decider>([this] { EXPECT_EQ(vpn->Disconnect({}), sOk); });
    Subscribe<IConnectionDecider>(decider.get());
    ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    EXPECT_EQ(Tunnels(), 1u);
    EXPECT_TRUE(IsDisconnected(client->tunnel()->state));
}

TEST_F(KillSwitchTest, ProtectsAConnectionThatIsNotReportedYet) {
    Use(Pango);
    {
        const Jam jam(*client);
        // Because of the jam, the logic has no report on this connection when the switch is turned
        // on. It must apply the protection to it nevertheless.
        ASSERT_EQ(vpn->ConnectAsync({}), sOk);
        ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    }
    EXPECT_TRUE(Tunnel().trafficLeakPrevention);
}

TEST_F(KillSwitchTest, KeepsANewConnectionThatCannotBeRebuilt) {
    // The delay keeps the connection unfinished while the switch is turned off. The advance by one
    // second below is long enough to complete it.
    client->Change([](host::VpnSetup& setup) { setup.connectMs = 800; });
    Use(Pango);
    ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    for (const bool isReported : {true, false}) {
        // Restores the consent that the previous round took away. Without it the connection of
        // this round would be refused.
        consent->Answer("Eula", true);
        {
            std::optional<Jam> jam;
            if (!isReported) jam.emplace(*client);
            ASSERT_EQ(vpn->ConnectAsync({}), sOk);
            if (isReported) Settle();
            // With the consent withdrawn, the switch can't build a replacement, so it must leave
            // the connection in progress alone. The rounds cover a connection that the logic has
            // heard of and one that it hasn't.
            consent->Answer("Eula", false);
            // Marks the end of the traces, so the loop can't be satisfied by the same text from an
            // earlier connection.
            const std::size_t before = Traces().size();
            ASSERT_EQ(killSwitch->SetEnabled(false), sOk);
            while (Traces().find("Create vpn connection rc", before) == std::string::npos)
                std::this_thread::yield();
        }
        Advance(1s);
        EXPECT_EQ(client->tunnel()->state, ConnectionState::Connected) << isReported;
        ASSERT_EQ(vpn->Disconnect({}), sOk);
        ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    }
}

TEST_F(KillSwitchTest, ReportsBlockedTrafficOnlyWhileRestoringALostTunnel) {
    const auto state = Get<IVpnTrafficLeakPreventionState>();
    client->Change([](host::VpnSetup& setup) { setup.attemptsNeeded = 1; });
    Use(Pango);
    Connect();
    ASSERT_TRUE(client->DropTunnel());
    // Turning the switch on rebuilds the dropped tunnel, but this tunnel was lost without
    // protection, so nothing is reported as blocked. The second drop happens under protection and
    // is reported until the tunnel is restored.
    ASSERT_EQ(killSwitch->SetEnabled(true), sOk);
    EXPECT_THAT(Heard(), IsEmpty());

    ASSERT_TRUE(client->DropTunnel());
    EXPECT_THAT(Heard(), ElementsAre("blocked"));
    EXPECT_EQ(state->IsInternetBlocked(), sOk);
    Advance(2s);
    EXPECT_THAT(Heard(), ElementsAre("free"));

    // Holding the protection after a deliberate disconnection isn't a lost tunnel, so there is no
    // event and the state says that nothing is blocked.
    ASSERT_EQ(vpn->Disconnect({.holdTrafficLeakPrevention = true}), sOk);
    EXPECT_THAT(Heard(), IsEmpty());
    EXPECT_EQ(state->IsInternetBlocked(), sFalse);
}

TEST_F(KillSwitchTest, AppliesTheLastSettingDespiteConcurrentChanges) {
    Use(Pango);
    for (int round = 0; round < 30; ++round) {
        const bool last = round % 2;
        // Passes 0, 1 and 2 to the action. The middle call uses the opposite value, so each thread
        // really changes its setting and ends with the wanted one.
        const auto thrice = [](auto action) {
            return std::async(std::launch::async, [action] {
                for (int i = 0; i < 3; ++i) action(i);
            });
        };
        {
            // The futures of `std::async` wait in their destructors, so the block ends when all
            // four threads are done and the checks below see the final settings.
            const auto connects = thrice([&](int) {
                EXPECT_TRUE(Succeeded(vpn->ConnectAsync({.reconnectCondition = ReconnectCondition::Force})));
            });
            const auto switches =
                thrice([&](int i) { EXPECT_EQ(killSwitch->SetEnabled(last != (i == 1)), sOk); });
            const auto protects =
                thrice([&](int i) { Change([&](auto& settings) { settings.antiBannerEnabled = i != 1; }); });
            const auto decides = thrice([&](int i) { Decide(last != (i == 1) ? Pango : SdWanRu); });
        }
        EXPECT_EQ(Tunnel().trafficLeakPrevention, last);
        EXPECT_EQ(client->tunnel().value().state, ConnectionState::Connected);
        // The count is 1 or 0: odd rounds end with Pango and the enabled "ad-block", even rounds
        // with SdWanRu, which has no protection features.
        EXPECT_EQ(SettingsFor().protectionFeatures.size(), last);
        // After rounds 0, 3, 6 and so on, the next round starts without a tunnel, the others with
        // one.
        if (round % 3 == 0) ASSERT_EQ(vpn->Disconnect({}), sOk);
    }
}

}  // namespace
}  // namespace bl::vpn
