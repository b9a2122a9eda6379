/*
 * Feeds connection, category, limitation, agreement and reputation network events to the Wi-Fi
 * information provider, and compares the text lines that its listener records. After fires one
 * event, waits until the work has settled and takes the lines, so each expectation covers just the
 * events since the last look. The fakes hold the state that the provider asks for, and tests
 * change it between events to show when the provider asks again. Most tests call Start first,
 * because networks are reported only after the delayed startup event.
 */
#include "bl/agreements/acceptance_events.h"
#include "bl/core/lifecycle.h"
#include "bl/wifi/wlan_access_limitation.h"
#include "tuva/host/power.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"
#include "wlan_fixture.h"

namespace bl::wifi {

extern const product_platform::LogicRegistryRecord kWlanInfoProvider;

namespace {

using licensing::agreements::IAcceptanceFactChangedEvent;
using Lines = std::vector<std::string>;

const Response kHome{2, 1}, kPublic{1, 2, 0, {2}};

struct Listener final : tuva::Implements<IWirelessInfoEvents> {
    using Network = const WirelessNetworkInfo&;
    result_t OnProviderInitialized() override { return heard.push_back("initialized"), sOk; }
    result_t OnNetworkConnected(Network network) override { return Note("+", network); }
    result_t OnNetworkReputationChanged(Network network) override { return Note("rated ", network); }
    result_t OnAccessPointChanged(Network network) override { return Note("moved ", network); }
    result_t OnNetworkDisconnected(Network network) override { return Note("-", network); }

    // Builds lines such as "+Cafe" or "rated Cafe", and keeps a copy of the network so that tests
    // can check its fields after the call.
    result_t Note(const char* what, Network network) {
        heard.emplace_back(what + tuva::text::Utf16ToUtf8(network.ssid));
        last = network;
        return sOk;
    }
    Lines heard;
    WirelessNetworkInfo last;
};

struct FakeLimitation final : tuva::Implements<IWlanAccessLimitation> {
    result_t GetLimitationReason(WlanLimitationReason& out) override { return out = reason, sOk; }
    WlanLimitationReason reason{};
};

struct WlanInfoProviderTest : WlanFixture {
    WlanInfoProviderTest() {
        Put<IWlanAccessLimitation>(limitation);
        PutEvents<IWlanAccessLimitationEvents>();
        PutEvents<IWlanConnectionEvents>();
        PutEvents<INetworkCategoryEvents>();
        PutEvents<tuva::ISystemPowerEvents>();
        PutEvents<IAcceptanceFactChangedEvent>();
        Register(kWlanInfoProvider);
        // The listener has to be in place before Start, or it would miss the "initialized" event.
        Subscribe<IWirelessInfoEvents>(listener.get());
    }

    // These functions return the events that they caused.
    Lines Heard() { return Settle(), std::exchange(listener->heard, {}); }
    template <class Event, class... Arguments>
    Lines After(Event event, const Arguments&... arguments) {
        // The comma fixes the order: the event is fired first, and only then are its results
        // collected.
        return Fire(event, arguments...), Heard();
    }
    Lines Start() { return After(&product_platform::IStartupDelayedEvent::OnStartupDelayed); }
    // The flags replace those that Connection has set, so a value of 0 means neither connected nor
    // disconnected.
    Lines Tell(WlanConnectionInfo connection, std::uint32_t flags = WlanConnectionInfo::kConnected) {
        connection.flags = flags;
        return After(&IWlanConnectionEvents::OnConnectionChanged, connection);
    }
    Lines Leave(std::string_view ssid) { return Tell(Connection(ssid), WlanConnectionInfo::kDisconnected); }
    Lines SetAvailable(bool available) {
        // The provider may unsubscribe during this call, which resets the fake's pointer. The copy
        // keeps the sink alive until the call returns.
        const auto sink = zeph->sink;
        return std::ignore = sink->OnAvailableStateChanged(available), Heard();
    }

    tuva::vector_t<WirelessNetworkInfo> Networks() {
        // Starts with one blank entry, so an empty result proves that the provider replaced the
        // content.
        tuva::vector_t<WirelessNetworkInfo> networks(1);
        EXPECT_EQ(Get<IWirelessInfo>()->GetConnectedNetworks(networks), sOk);
        return networks;
    }

    const tuva::InterfacePtr<FakeLimitation> limitation = tuva::Make<FakeLimitation>();
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST_F(WlanInfoProviderTest, ListsInitialNetworksSortedByName) {
    WlanConnectionInfo home = Join("Home", "Tr0ub4dor3");
    home.connectionAttribute = 77;
    // Events follow this order, Home before Cafe, while the list of networks is sorted, which puts
    // Home at index 1.
    wlan->connections = {home, Connection("Cafe")};
    wlan->category = 2;
    EXPECT_THAT(Networks(), IsEmpty());
    EXPECT_THAT(Start(), ElementsAre("initialized", "+Home", "+Cafe"));
    // One rating request went out for each of the two networks.
    EXPECT_EQ(zeph->requests, 2);

    const auto networks = Networks();
    ASSERT_EQ(networks.size(), 2u);
    const WirelessNetworkInfo& info = networks[1];
    EXPECT_EQ(info.adapterId, "{5A1F0001-7C2E-4B9D-8E31-02AD00000001}");
    // 5 and 3 come from Join, 2 from the fake's category and 77 from the attribute set above.
    EXPECT_EQ(
        std::tuple(info.authAlgorithm, info.cipherAlgorithm, info.osBasedCategory, info.connectionAttribute),
        std::tuple(5u, 3u, 2u, 77u));
    EXPECT_THAT(Traces(), HasSubstr("Notification about network connected: ssid=[Home] bssid=[02000000ab01] "
                                    "securingType:Secure networkType:Home\n"));
}

TEST_F(WlanInfoProviderTest, ReportsEachConnectionAndDisconnectionOnce) {
    Start();
    // A network that was never reported as connected can't be reported as gone.
    EXPECT_THAT(Leave("Cafe"), IsEmpty());
    EXPECT_THAT(Tell(Connection("Cafe")), ElementsAre("+Cafe"));
    // The name is already known and the flags don't announce a new access point, so there is no
    // event and no second request. The new address is remembered all the same: the last check
    // finds 2, although Leave passes access point 1.
    EXPECT_THAT(Tell(Connection("Cafe", 2)), IsEmpty());
    EXPECT_THAT(Tell(Connection("Cafe"), 0), IsEmpty());
    EXPECT_EQ(zeph->requests, 1);
    EXPECT_THAT(Leave("Cafe"), ElementsAre("-Cafe"));
    EXPECT_EQ(listener->last.bssid.back(), 2);
    EXPECT_THAT(Networks(), IsEmpty());
}

TEST_F(WlanInfoProviderTest, RatesANetworkAgainWhenItsAccessPointOrCategoryChanges) {
    constexpr auto kMoved = WlanConnectionInfo::kConnected | WlanConnectionInfo::kAccessPointChanged;
    Start();
    Tell(Connection("Cafe"));
    // The flag alone isn't enough, because the access point's address is still the same.
    EXPECT_THAT(Tell(Connection("Cafe"), kMoved), IsEmpty());
    // The fake has no answer for Cafe yet, so the network moves without a new rating.
    EXPECT_THAT(Tell(Connection("Cafe", 2), kMoved), ElementsAre("moved Cafe"));
    zeph->answers["Cafe"] = kPublic;
    // The answer exists by now, and the new rating is reported ahead of the move.
    EXPECT_THAT(Tell(Connection("Cafe", 3), kMoved), ElementsAre("rated Cafe", "moved Cafe"));
    EXPECT_EQ(listener->last.reputation.zephVerdict, 1u);

    // The fake now reports that no category was found, which the provider turns into 0.
    wlan->category.reset();
    // The change built from 1 causes nothing. The default one rates Cafe again, whose adapter id
    // Connection also leaves at its default.
    EXPECT_THAT(After(&INetworkCategoryEvents::OnCategoryChanged, NetworkCategoryChange{{1}}), IsEmpty());
    EXPECT_THAT(After(&INetworkCategoryEvents::OnCategoryChanged, NetworkCategoryChange{}),
                ElementsAre("rated Cafe"));
    EXPECT_EQ(Networks().at(0).osBasedCategory, 0u);
}

TEST_F(WlanInfoProviderTest, FollowsTheReputationNetworkOnlyWhileAVerdictIsMissing) {
    const auto agree = [&] {
        return After(&IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
                     licensing::agreements::AgreementAcceptanceFact{"Zeph"});
    };
    zeph->answers["A"] = kHome;
    Start();
    Tell(Connection("A"));
    // A got its answer at once, so there is no reason to listen for the network's return.
    EXPECT_FALSE(zeph->sink);
    zeph->answers["A"] = kPublic;
    // The changed answer for A goes unnoticed, because no network lacks a verdict and the
    // agreement event starts no request.
    EXPECT_THAT(agree(), IsEmpty());

    Tell(Connection("B"));
    // B has no answer, so its request fails and the provider starts to listen.
    ASSERT_TRUE(zeph->sink);
    EXPECT_THAT(SetAvailable(false), IsEmpty());
    // While B lacks a verdict, the agreement event makes the provider ask again for A too, and
    // this brings in A's changed answer.
    EXPECT_THAT(agree(), ElementsAre("rated A"));
    zeph->answers["B"] = kHome;
    // A's answer is the same as before, so only B is reported. Now no verdict is missing and the
    // sink is released.
    EXPECT_THAT(SetAvailable(true), ElementsAre("rated B"));
    EXPECT_FALSE(zeph->sink);

    Tell(Connection("C"));
    // Losing the last network without a verdict ends the listening as well.
    Leave("C");
    EXPECT_FALSE(zeph->sink);
    Tell(Connection("D"));
    zeph->answers["D"] = kHome;
    // A finished ping works like the network's return: D has its answer by now and is rated.
    std::ignore = dynamic_cast<tuva::IZephPingEvents&>(*Create(kWlanInfoProvider)).OnPingFinished(true);
    EXPECT_THAT(Heard(), ElementsAre("rated D"));
    // E never gets a verdict, so the provider is still listening when it is stopped and has to let
    // go of the sink then.
    Tell(Connection("E"));
    Stop();
    EXPECT_FALSE(zeph->sink);
}

TEST_F(WlanInfoProviderTest, RatesAllNetworksAgainWhenTheReputationNetworkReturns) {
    wlan->connections = {Connection("A"), Connection("B")};
    // Neither the timed out wait nor the missing answers keep the networks from being reported.
    zeph->waited = tuva::eOperationTimeout;
    EXPECT_THAT(Start(), ElementsAre("initialized", "+A", "+B"));
    EXPECT_EQ(zeph->requests, 2);
    zeph->waited = sOk;
    zeph->answers = {{"A", kPublic}, {"B", kPublic}};
    EXPECT_THAT(SetAvailable(true), ElementsAre("rated A", "rated B"));
}

TEST_F(WlanInfoProviderTest, RemovesAllNetworksWhenLocationAccessIsDisabled) {
    const auto limit = [&](WlanLimitationReason reason) {
        // The fake and the event carry the same reason, so the provider sees one state whichever
        // of the two it uses.
        limitation->reason = reason;
        return After(&IWlanAccessLimitationEvents::OnFunctionalityLimitationReasonChanged, reason);
    };
    wlan->connections = {Connection("A"), Connection("B"), Connection("C")};
    Start();
    wlan->connections = {Connection("D")};
    // This reason removes nothing. The provider enumerates again and adds D, and it keeps A, B and
    // C although the new list lacks them.
    EXPECT_THAT(limit(WlanLimitationReason::WlanProhibited), ElementsAre("+D"));

    // Only the fake changes here and no event is fired, so the silence about E shows that the
    // provider asks for the reason itself. Disconnections still get through.
    limitation->reason = WlanLimitationReason::LocationDisabled;
    EXPECT_THAT(Tell(Connection("E")), IsEmpty());
    EXPECT_THAT(Leave("B"), ElementsAre("-B"));
    EXPECT_THAT(limit(WlanLimitationReason::LocationDisabled), ElementsAre("-A", "-C", "-D"));
    // The fake fills in D even when it returns an error. The list is ignored after eProhibited,
    // but used after eNotReady.
    wlan->enumerated = tuva::eProhibited;
    EXPECT_THAT(limit(WlanLimitationReason::None), IsEmpty());
    wlan->enumerated = tuva::eNotReady;
    EXPECT_THAT(limit(WlanLimitationReason::None), ElementsAre("+D"));
}

TEST_F(WlanInfoProviderTest, ReportsNetworksWithoutTheCategoryProvider) {
    // The category service can't be created. The provider has to go on without it and report
    // category 0.
    locator->SetStart(INetworkCategoryProvider::kIid, [] { throw std::runtime_error("gone"); });
    wlan->connections = {Connection("Cafe")};
    EXPECT_THAT(Start(), ElementsAre("initialized", "+Cafe"));
    EXPECT_EQ(listener->last.osBasedCategory, 0u);
    EXPECT_THAT(Traces(), HasSubstr("Failed to get network_services::INetworkCategoryProvider"));
    EXPECT_THAT(After(&tuva::ISystemPowerEvents::OnSystemSuspending), IsEmpty());
}

TEST_F(WlanInfoProviderTest, StartsNoRatingDuringTheStop) {
    Start();
    // Set before the event, so the connection is neither reported nor rated.
    stopping = true;
    EXPECT_THAT(Tell(Connection("Cafe")), IsEmpty());
    EXPECT_EQ(zeph->requests, 0);
}

}  // namespace
}  // namespace bl::wifi
