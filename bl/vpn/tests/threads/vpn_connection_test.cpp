// The connection logic and the host's client run on their own threads here.
#include "bl/vpn/vpn_connection.h"

#include <future>
#include <latch>

#include "servers_fixture.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kVpnConnection;

namespace {

using namespace std::chrono_literals;
using namespace vesp;
using host::VpnSetup;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using State = ConnectionState;
using Reason = ConnectionStateReason;

// Starts from `settings` at each call and replaces just the locations, so a test sets everything
// else in advance. The output is filled even if `result` is an error.
struct SettingsProvider final : tuva::Implements<IVpnConnectionSettingsProvider> {
    result_t GetSettings(const ConnectionSettings& request,
                         vpn_client_facade::ConnectionSettings& out) override {
        out = settings;
        // Takes the region from the first two letters: "us_New_York" gives "us", and an empty
        // location gives an empty region, which leaves the choice to the client.
        out.outLocationRegion = request.location.substr(0, 2);
        if (request.location == "us_New_York") out.outLocationId = "us-nyc";
        // Keeps no proxy location apart from an empty one, which asks for the optimal proxy
        // location.
        out.hasProxyLocation = request.proxyLocation.has_value();
        out.proxyLocationRegion = request.proxyLocation.value_or("");
        return result;
    }
    vpn_client_facade::ConnectionSettings settings;
    result_t result = sOk;
};

struct Decider final : tuva::Implements<IConnectionDecider> {
    // The text isn't copied, so it must outlive the decider. The tests pass literals.
    explicit Decider(std::string_view forbidden) : forbidden(forbidden) {}
    bool ShouldSuppressConnection(const ConnectionSettings& settings) override {
        ++asked;
        // An empty `forbidden` stands for a decider that fails, which lets a test check that its
        // exception doesn't block the connection.
        if (forbidden.empty()) throw std::runtime_error("undecided");
        return settings.location == forbidden;
    }
    const std::string_view forbidden;
    int asked = 0;
};

// Called only by the pipeline; tests read it after all tasks have run.
struct Listener final : tuva::Implements<IVpnConnectionEvents> {
    result_t OnConnectionStateChanged(State before, const ConnectionInfo& now) override {
        // Each announced state must continue from the one announced before, so a lost, doubled or
        // reordered change fails in whichever test it happens.
        EXPECT_EQ(before, last.state);
        last = now;
        std::string line(GetName(now.state));
        // The usual reason is left out to keep the expected lines short: "Disconnected" means at
        // the client's request, and other reasons follow a colon.
        if (now.stateReason != Reason::ClientRequest) line.append(": ").append(GetName(now.stateReason));
        if (IsConnected(now.state))
            line.append(now.stateWasConnected ? " again to " : " to ").append(now.location);
        return Hear(line);
    }
    result_t OnConnectionInitiated(const ConnectionSettings&) override { return Hear("request"); }
    result_t OnConnectionEvent(std::uint32_t event) override {
        return Hear("event " + std::to_string(event));
    }
    result_t OnReconnectionAttempt(const ConnectionInfo&,
                                   const vpn_client_facade::ReconnectionAttempt& attempt) override {
        return Hear("attempt " + std::to_string(attempt.number));
    }
    // Stores the line before calling `onLine`, so lines that the callback causes come after it.
    result_t Hear(const std::string& line) {
        heard.push_back(line);
        if (onLine) onLine(line);
        return sOk;
    }

    Lines heard;
    ConnectionInfo last;
    std::function<void(const std::string&)> onLine;
};

struct VpnConnectionTest : LogicTest {
    VpnConnectionTest() {
        Put<agreements::IAgreementsService>(agreements);
        Put<IVpnConnectionSettingsProvider>(provider);
        Put<tuva::IVpnServiceClient>(client);
        PutEvents<IInternetStateEvents>();
        PutEvents<licensing::agreements::IAcceptanceFactChangedEvent>();
        // The services and event sources are in place before this, and the controller can be
        // fetched only after its record is registered. That is why `vpn` is assigned in the
        // constructor instead of at its declaration.
        for (const auto* record : {&kInfraRequestErrorPublisher, &kVpnClientFacade, &kVpnConnection})
            Register(*record);
        vpn = Get<IVpnConnectionController>();
        Subscribe<IVpnConnectionEvents>(listener.get());
    }

    // Returns what the subscriber has received since the last call, after giving the client time for one more
    // step.
    Lines Later() {
        Settle();
        Advance(5s);
        return std::exchange(listener->heard, {});
    }
    // Drops the lines heard while connecting, so that a test's next expectation starts with its
    // own action.
    void Connect(const ConnectionSettings& request = {}) {
        ASSERT_EQ(vpn->ConnectAsync(request), sOk);
        Later();
        ASSERT_EQ(Info().state, State::Connected);
    }
    ConnectionInfo Info() {
        ConnectionInfo info;
        EXPECT_EQ(vpn->GetConnectionInfo(info), sOk);
        return info;
    }
    // Keep the returned future: its destructor waits for the call, so a discarded one would block
    // the test right here.
    std::future<result_t> DisconnectAside(DisconnectSettings settings = {}) {
        return std::async(std::launch::async, [this, settings] { return vpn->Disconnect(settings); });
    }
    // Only the traces show that a caller has started to wait.
    void AwaitTrace(std::string_view text) {
        while (Traces().find(text) == std::string::npos) std::this_thread::yield();
    }
    // Searches the traces from their beginning, so it returns at once if the test has already
    // disconnected before.
    void AwaitDisconnecting() { AwaitTrace("Disconnecting started"); }
    // Reaches the facade as well as the connection logic. A test that wants to stop the latter
    // alone calls its `OnGoingToStop` directly.
    void GoToStop() {
        stopping = true;
        Fire(&product_platform::IGoingToStopEvent::OnGoingToStop);
    }

    // Tests connect without answering first, so this agreement counts as accepted from the start.
    const tuva::InterfacePtr<FakeAgreements> agreements = tuva::Make<FakeAgreements>("Eula");
    const tuva::InterfacePtr<SettingsProvider> provider = tuva::Make<SettingsProvider>();
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
    // Uses the fixture's timer, so `Advance` also moves the client through its connecting and
    // reconnecting delays.
    const tuva::InterfacePtr<host::VpnClient> client =
        tuva::Make<host::VpnClient>(*timer, *tuva::Get<tuva::IThreadPoolFactory>(*locator));
    tuva::InterfacePtr<IVpnConnectionController> vpn;
};

// --- Connecting and disconnecting ---------------------------------------------------------------------

TEST_F(VpnConnectionTest, ConnectsAndDisconnects) {
    // With no connection this succeeds and leaves just a trace. The subscriber hears nothing, as
    // the first list below begins with "request".
    EXPECT_EQ(vpn->Disconnect({}), sOk);
    EXPECT_THAT(Traces(), HasSubstr("No need disconnect"));

    EXPECT_EQ(vpn->ConnectAsync({}), sOk);
    // Runs the waiting tasks without moving the clock, so the state is still `Connecting`. The
    // five seconds in `Later` then complete the connection.
    Settle();
    EXPECT_EQ(Info().state, State::Connecting);
    EXPECT_THAT(Later(), ElementsAre("request", "Connecting", "Connected to de_Frankfurt_am_Main"));
    EXPECT_TRUE(Info().isOptimalLocation && Info().connectionCreated && Info().stateWasConnected);

    EXPECT_EQ(vpn->Disconnect({ConnectionScenario::PowerOff, Reason::UserSwitch}), sOk);
    EXPECT_EQ(Info().state, State::Disconnected);  // already when `Disconnect` returns
    EXPECT_THAT(Later(), ElementsAre("Disconnected: UserSwitch"));
    EXPECT_EQ(listener->last.scenario, ConnectionScenario::PowerOff);
    EXPECT_FALSE(listener->last.connectionCreated);

    EXPECT_THAT(Traces(), HasSubstr("Initiate connection: \n\t\tLocation: optimal\n\t\tProxy location: <None>"
                                    "\n\t\tProfile: <None>\n\t\tScenario: ClientRequest"
                                    "\n\t\tConnect condition: Default\n\t\tReconnect condition: None"));
    EXPECT_THAT(Traces(),
                HasSubstr("DisconnectImpl \n\t\tAction reason: PowerOff\n\t\tExtended reason: UserSwitch"
                          "\n\t\tShould hold traffic leak prevention mode: no"));
}

TEST_F(VpnConnectionTest, ReportsTheSettingsOfTheConnection) {
    // The second and third protection feature differ only in case, and the report below must show
    // `AntiBanner` once.
    provider->settings = {.trafficLeakPrevention = true,
                          .userDnsUrl = "dns.example",
                          .protectionFeatures = {"anti-tracking", "Ad-Block", "ad-block"},
                          .vpnProtocol = VpnProtocol::Wireguard};
    provider->settings.splitTunneling.emplace();
    // The proxy location is empty but present. The report must therefore call it optimal and name
    // the one the client picked.
    Connect(ConnectionSettingsBuilder()
                .UseLocation("us_New_York")
                .UseProxyLocation("")
                .UseProfile("Streaming")
                .InitiateAtStartup()
                .Build());
    // This event makes the logic write its current connection info to the traces.
    Fire(&product_platform::ITracesEnabledEvent::OnTracesEnabled);
    EXPECT_THAT(Traces(), HasSubstr("VPN connection info = "
                                    "\n\t\tState: Connected"
                                    "\n\t\tState reason: ClientRequest"
                                    "\n\t\tScenario: InitiateVpnConnectionAtStartup"
                                    "\n\t\tLocation: us_New_York"
                                    "\n\t\tProxy location: nl_Amsterdam"
                                    "\n\t\tOptimal location: no"
                                    "\n\t\tOptimal proxy location: yes"
                                    "\n\t\tProfile: Streaming"
                                    "\n\t\tProtocol: Wireguard"
                                    "\n\t\tUser dns server: dns.example"
                                    "\n\t\tTraffic leak prevention mode: enabled"
                                    "\n\t\tSplit tunneling mode: enabled"
                                    "\n\t\tProtection features: <AntiTracking><AntiBanner>"
                                    "\n\t\tConnection created: yes"
                                    "\n\t\tState was Connected: yes"));

    ASSERT_EQ(vpn->Disconnect({}), sOk);
    // The second connection has default settings. Its info must not keep the first one's proxy
    // location, profile, protection or split tunneling.
    provider->settings = {};
    Connect();
    const ConnectionInfo info = Info();
    EXPECT_FALSE(info.proxyLocation || info.profile || info.splitTunneling || info.trafficLeakPrevention);
    EXPECT_THAT(info.protectionFeatures, IsEmpty());
    EXPECT_EQ(info.userDnsServer, "dns.example");  // kept from the previous connection
}

TEST_F(VpnConnectionTest, ReportsWhyConnectingFailed) {
    client->Change([](VpnSetup& setup) {
        setup.connectFailure = Reason::EndOfLife;
        setup.endOfLifeText = "The service ends in May";
    });
    // The call succeeds because the failure comes later, from the client. The reason arrives with
    // the disconnected state, and the text stays readable until a new connection clears it.
    EXPECT_EQ(vpn->ConnectAsync({}), sOk);
    EXPECT_THAT(Later(), ElementsAre("request", "Connecting", "Disconnected: EndOfLife"));
    tuva::string8_t notice;
    EXPECT_EQ(vpn->GetEndOfLifeText(notice), sOk);
    EXPECT_EQ(notice, "The service ends in May");

    client->Change([](VpnSetup& setup) { setup = {}; });
    Connect();
    EXPECT_EQ(vpn->GetEndOfLifeText(notice), sOk);
    EXPECT_EQ(notice, "");
}

TEST_F(VpnConnectionTest, ReturnsErrorsThatOccurBeforeConnecting) {
    // The two errors come at different points. If the settings can't be obtained, the info stays
    // as it was. If the client can't prepare, the location is already recorded, but no connection
    // counts as created. Both calls are announced as requests, and neither reaches `Connecting`.
    provider->result = tuva::eNotInitialized;
    EXPECT_EQ(vpn->ConnectAsync({.location = "us"}), tuva::eNotInitialized);
    EXPECT_EQ(Info().location, "");

    provider->result = sOk;
    client->Change([](VpnSetup& setup) { setup.results.prepareToConnect = tuva::eNotReady; });
    EXPECT_EQ(vpn->ConnectAsync({.location = "fr"}), tuva::eNotReady);
    EXPECT_EQ(Info().location, "fr");
    EXPECT_FALSE(Info().connectionCreated);
    EXPECT_THAT(Later(), ElementsAre("request", "request"));

    client->Change([](VpnSetup& setup) { setup = {}; });
    // A failed attempt must leave nothing behind that stops the next one.
    Connect();
}

TEST_F(VpnConnectionTest, RefusesWithoutALicenseOrWhenADeciderObjects) {
    const auto undecided = tuva::Make<Decider>(""), strict = tuva::Make<Decider>("fr"),
               last = tuva::Make<Decider>("xx");
    // The order of subscription matters below: the first decider throws, the second objects to
    // "fr", and the third must then not be asked.
    for (const auto& decider : {undecided, strict, last}) Subscribe<IConnectionDecider>(decider.get());

    agreements->Answer("Eula", false);
    // A refusal gives `sFalse`, which is not an error. The license is checked first, so no decider
    // is asked without it.
    EXPECT_EQ(vpn->ConnectAsync({.location = "us"}), sFalse);
    EXPECT_EQ(undecided->asked, 0);

    agreements->Answer("Eula", true);
    EXPECT_EQ(vpn->ConnectAsync({.location = "fr"}), sFalse);
    EXPECT_EQ(last->asked, 0);
    EXPECT_THAT(Later(), ElementsAre("request", "request"));
    EXPECT_EQ(Info().location, "");
    EXPECT_EQ(client->orders().connectionsCreated, 0u);

    // No decider objects to "us". The first still throws, so this also shows that an exception
    // doesn't count as an objection.
    Connect({.location = "us"});
}

TEST_F(VpnConnectionTest, DisconnectsWhileConnecting) {
    provider->settings.trafficLeakPrevention = true;
    ASSERT_EQ(vpn->ConnectAsync({}), sOk);
    // There is no tunnel yet that a block could replace.
    EXPECT_EQ(vpn->Disconnect({.holdTrafficLeakPrevention = true}), tuva::eUnspecifiedError);
    // The refused attempt to hold the protection has left the connection in progress, so a plain
    // disconnection still has something to end.
    EXPECT_EQ(vpn->Disconnect({}), sOk);
    EXPECT_THAT(Later(), ElementsAre("request", "Connecting", "Disconnected"));
}

TEST_F(VpnConnectionTest, ConnectsToALocationWithAnInvalidName) {
    // The byte FF can't occur in UTF-8, so the server's city name isn't valid text. The connection
    // must still succeed and be reported under the requested name.
    client->Change([](VpnSetup& setup) { setup.servers = {{"US", "us-nyc", "New \xFF"}}; });
    ASSERT_EQ(vpn->ConnectAsync({.location = "us_New_York"}), sOk);
    EXPECT_THAT(Later(), ElementsAre("request", "Connecting", "Connected to us_New_York"));
}

// --- Dropped tunnels ----------------------------------------------------------------------------------

TEST_F(VpnConnectionTest, RestoresOrAbandonsADroppedTunnel) {
    Connect({.location = "fr"});
    // The event and the drop may be announced in either order, hence the unordered comparison
    // below.
    ASSERT_TRUE(client->RaiseEvent(0) && client->DropTunnel());
    EXPECT_THAT(Later(), testing::UnorderedElementsAre("event 0", "Reconnecting: NetworkError", "attempt 1"));
    // The client succeeds at its second attempt, and each `Later` covers one of them. With one
    // attempt allowed, the same drop ends in `Disconnected`, and the connection no longer counts
    // as created.
    EXPECT_THAT(Later(), ElementsAre("attempt 2", "Connected again to fr"));

    client->Change([](VpnSetup& setup) { setup.attemptsAllowed = 1; });
    ASSERT_TRUE(client->DropTunnel());
    EXPECT_THAT(Later(),
                ElementsAre("Reconnecting: NetworkError", "attempt 1", "Disconnected: NetworkError"));
    EXPECT_FALSE(Info().connectionCreated);
}

TEST_F(VpnConnectionTest, AnnouncesNoRepeatedStateExceptDisconnected) {
    Connect();
    // The states are reported straight to the facade, without the client. The first repeats
    // `Connected` and is dropped, while the other two are both announced.
    const auto facade = Get<tuva::IVpnServiceConnectionEvents>();
    for (const State state : {State::Connected, State::Disconnected, State::Disconnected})
        ASSERT_EQ(facade->OnStateChanged(state, Reason::ClientRequest, ""), sOk);
    EXPECT_THAT(Later(), ElementsAre("Disconnected", "Disconnected"));
}

// --- Reconnecting -------------------------------------------------------------------------------------

TEST_F(VpnConnectionTest, ReconnectsAccordingToTheRequestsCondition) {
    constexpr auto None = ReconnectCondition::None, Force = ReconnectCondition::Force,
                   Differ = ReconnectCondition::LocationDiffer;
    // Each case first connects to "fr" and then sends the second request. `None` keeps the tunnel,
    // as does `LocationDiffer` if location and proxy location are unchanged. Otherwise a protected
    // connection is reused through `TrafficLeakPrevention`, even if "nl" becomes "de" as proxy
    // location. A new connection is needed without the kill switch, with `Force`, or when a proxy
    // location is added or removed.
    const struct {
        bool killSwitch;
        std::optional<tuva::string8_t> proxyBefore;
        ReconnectCondition condition;
        const char* location;
        std::optional<tuva::string8_t> proxy;
        std::string between;  // the state between the two tunnels; empty: the first tunnel stays
    } kCases[] = {
        {true, {}, None, "us", {}, ""},
        {true, {}, Differ, "fr", {}, ""},
        {true, "nl", Differ, "fr", "nl", ""},
        {false, {}, Differ, "us", {}, "Disconnected"},
        {true, {}, Differ, "us", {}, "TrafficLeakPrevention"},
        {true, "nl", Differ, "fr", "de", "TrafficLeakPrevention"},
        {true, {}, Differ, "fr", "nl", "Disconnected"},
        {true, "nl", Differ, "fr", {}, "Disconnected"},
        {true, {}, Force, "fr", {}, "Disconnected"},
    };
    for (const auto& c : kCases) {
        // The difference of the addresses is the row's index, which names the failing case.
        SCOPED_TRACE(&c - kCases);
        // Must be set before the first connection, because a reused connection keeps the
        // protection it was created with.
        provider->settings.trafficLeakPrevention = c.killSwitch;
        Connect({.location = "fr", .proxyLocation = c.proxyBefore});
        const std::uint32_t connections = client->orders().connectionsCreated;

        const result_t result = vpn->ConnectAsync(
            {.location = c.location, .proxyLocation = c.proxy, .reconnectCondition = c.condition});
        if (c.between.empty()) {
            EXPECT_EQ(result, sFalse);
            EXPECT_THAT(Later(), ElementsAre("request"));
        } else {
            EXPECT_EQ(result, sOk);
            EXPECT_THAT(Later(), ElementsAre("request", c.between, "Connecting",
                                             std::string("Connected to ") + c.location));
            EXPECT_EQ(Info().proxyLocation, c.proxy);
        }
        // The comparison adds 1 or 0: passing through `Disconnected` means a new connection, while
        // a blocked tunnel is reused and adds none.
        EXPECT_EQ(client->orders().connectionsCreated, connections + (c.between == "Disconnected"));
        ASSERT_EQ(vpn->Disconnect({}), sOk);
    }
}

TEST_F(VpnConnectionTest, ReconnectsFromBlockedTrafficExceptAtStartup) {
    provider->settings.trafficLeakPrevention = true;
    Connect({.location = "fr"});
    EXPECT_EQ(vpn->Disconnect({.holdTrafficLeakPrevention = true}), sOk);
    EXPECT_THAT(Later(), ElementsAre("TrafficLeakPrevention"));

    // A connection requested at startup must not lift a block that is being held, whereas an
    // ordinary request does, even to the same location. It reuses the connection, so the count
    // stays at 1.
    EXPECT_EQ(vpn->ConnectAsync(ConnectionSettingsBuilder().InitiateAtStartup().Build()), sFalse);
    EXPECT_EQ(vpn->ConnectAsync({.location = "fr"}), sOk);
    EXPECT_THAT(Later(), ElementsAre("request", "request", "Connecting", "Connected to fr"));
    EXPECT_EQ(client->orders().connectionsCreated, 1u);
}

TEST_F(VpnConnectionTest, ReportsBlockedTrafficWhenReconnectingFails) {
    provider->settings.trafficLeakPrevention = true;
    Connect({.location = "fr"});
    // Makes the step fail that moves an existing connection to other settings.
    client->Change([](VpnSetup& setup) { setup.results.applySettingsUpdate = tuva::eNotReady; });
    const ConnectionSettings elsewhere{.location = "us",
                                       .reconnectCondition = ReconnectCondition::LocationDiffer};
    // The first call succeeds, because the update is sent after the tunnel has been blocked; the
    // failure shows up as a second blocked state with an error. The next call finds traffic
    // already blocked, so it meets the failure itself and returns it.
    EXPECT_EQ(vpn->ConnectAsync(elsewhere), sOk);
    EXPECT_THAT(Later(),
                ElementsAre("request", "TrafficLeakPrevention", "TrafficLeakPrevention: ServiceError"));
    EXPECT_EQ(vpn->ConnectAsync({}), tuva::eNotReady);

    client->Change([](VpnSetup& setup) { setup = {}; });
    EXPECT_EQ(vpn->ConnectAsync(elsewhere), sOk);
    // The first two lines come from the failed request above, whose lines have not been taken yet.
    EXPECT_THAT(Later(), ElementsAre("request", "TrafficLeakPrevention: ServiceError", "request",
                                     "Connecting", "Connected to us"));
}

// The kill switch relies on this to decide whether to rebuild the tunnel.
TEST_F(VpnConnectionTest, KeepsTheSettingsOfAReusedConnection) {
    provider->settings = {.trafficLeakPrevention = true,
                          .protectionFeatures = {"ad-block"},
                          .vpnProtocol = VpnProtocol::Wireguard};
    Connect({.location = "fr", .profile = "Streaming"});
    // The provider now gives quite different settings. Of these, the reused connection takes over
    // the DNS server and split tunneling, while protection, protocol, profile and protection
    // features remain those of its creation.
    provider->settings = {.userDnsUrl = "dns.example",
                          .splitTunneling = vpn_client_facade::SplitTunnelingSettings{0, {u"a"}}};
    Connect({.location = "us", .reconnectCondition = ReconnectCondition::LocationDiffer});
    const ConnectionInfo info = Info();
    EXPECT_TRUE(info.trafficLeakPrevention && info.splitTunneling);
    EXPECT_EQ(info.protocol, VpnProtocol::Wireguard);
    EXPECT_EQ(info.profile, "Streaming");
    ConnectionSettings goal;
    // Starts with the opposite of the expected value, so the check proves that `GetGoal` sets it.
    bool isPlanned = true;
    EXPECT_EQ(Get<IVpnConnectionGoal>()->GetGoal(goal, isPlanned), sOk);
    EXPECT_FALSE(isPlanned || goal.profile);  // a new connection would have no profile
    EXPECT_EQ(info.userDnsServer, "dns.example");
    EXPECT_THAT(info.protectionFeatures, ElementsAre(ProtectionFeature::AntiBanner));
}

TEST_F(VpnConnectionTest, FailsWhenBlockingTakesThirtySeconds) {
    provider->settings.trafficLeakPrevention = true;
    Connect();
    // Passes through an earlier block, which must not count.
    Connect({.location = "us", .reconnectCondition = ReconnectCondition::LocationDiffer});
    const Jam jam(*client);
    const auto start = machine.clock().Uptime();
    // The jam holds back the client's report, so the call must run into its timeout on the
    // machine's clock.
    machine.clock().RunThrough(
        [&] { EXPECT_EQ(vpn->Disconnect({.holdTrafficLeakPrevention = true}), tuva::eUnspecifiedError); });
    EXPECT_EQ(machine.clock().Uptime() - start, 30s);
    // The client has in fact blocked the traffic. What timed out was the wait for its report.
    EXPECT_EQ(client->tunnel()->state, State::TrafficLeakPrevention);  // not just disconnected
}

TEST_F(VpnConnectionTest, FailsWhenDisconnectingTakesAMinute) {
    Connect({.location = "fr"});
    const Jam jam(*client);
    const auto start = machine.clock().Uptime();
    // A plain disconnection waits for 60 seconds, twice as long as one that holds the protection.
    // After the failure the connection still counts as wanted, so `GetGoal` must succeed.
    machine.clock().RunThrough([&] { EXPECT_EQ(vpn->Disconnect({}), tuva::eUnspecifiedError); });
    EXPECT_EQ(machine.clock().Uptime() - start, 60s);
    ConnectionSettings goal;
    bool isPlanned = false;
    EXPECT_EQ(Get<IVpnConnectionGoal>()->GetGoal(goal, isPlanned), sOk);
}

// --- Stopping -----------------------------------------------------------------------------------------

TEST_F(VpnConnectionTest, StopsWhileConnecting) {
    ASSERT_EQ(vpn->ConnectAsync({}), sOk);
    Settle();
    // The clock hasn't moved since the request, so the connection is still being made. The stop
    // must remove it without announcing `Disconnected`, and a later call to disconnect has nothing
    // left to do.
    GoToStop();
    EXPECT_FALSE(client->tunnel());
    EXPECT_THAT(Later(), ElementsAre("request", "Connecting"));
    EXPECT_EQ(vpn->Disconnect({}), sOk);
}

TEST_F(VpnConnectionTest, DoesNotConnectWhileTheProductStops) {
    GoToStop();
    // While stopping, a request is an error and not just a refusal with `sFalse`.
    EXPECT_TRUE(Failed(vpn->ConnectAsync({})));
    EXPECT_EQ(client->orders().connectionsCreated, 0u);
}

TEST_F(VpnConnectionTest, EndsPendingDisconnectionsWhenTheProductStops) {
    Connect();
    const Jam jam(*client);
    // This call waits for a report that the jam holds back. Nobody advances the clock, so the stop
    // has to end the wait, and with success; otherwise `get` would hang.
    auto waiting = DisconnectAside();
    AwaitDisconnecting();
    GoToStop();
    EXPECT_EQ(waiting.get(), sOk);
}

TEST_F(VpnConnectionTest, DisconnectsWithoutWaitingAfterTheStop) {
    Connect();
    // Only the connection logic is notified of the stop, so the facade's connection still exists.
    auto* const sink = dynamic_cast<product_platform::IGoingToStopEvent*>(vpn.get());
    ASSERT_EQ(sink->OnGoingToStop(), sOk);
    // Leaves the logic with a connection that is neither up nor ended.
    ASSERT_TRUE(client->DropTunnel());
    Settle();

    const Jam jam(*client);
    // The report can't arrive because of the jam, and the clock stands still, so the call returns
    // only if it doesn't wait.
    EXPECT_EQ(vpn->Disconnect({}), sOk);
}

// --- Several callers ----------------------------------------------------------------------------------

TEST_F(VpnConnectionTest, ConnectsOnceForConcurrentCallers) {
    std::latch start(4);
    std::vector<std::future<result_t>> callers;
    for (int i = 0; i < 4; ++i)
        callers.push_back(std::async(std::launch::async, [&] {
            // Lets the four threads start together, so their calls really compete.
            start.arrive_and_wait();
            return vpn->ConnectAsync({});
        }));
    std::vector<result_t> results;
    for (auto& caller : callers) results.push_back(caller.get());
    // Any of the threads can be first, so the order is open, but exactly one may create the
    // connection.
    EXPECT_THAT(results, testing::UnorderedElementsAre(sOk, sFalse, sFalse, sFalse));
    EXPECT_EQ(client->orders().connectionsCreated, 1u);
}

TEST_F(VpnConnectionTest, KeepsTheNewConnectionDespiteALateReport) {
    Connect({.location = "fr"});
    // The report for a second caller who disconnects arrives after a subscriber has connected again.
    listener->onLine = [&, once = true](const std::string& line) mutable {
        // Reacts to the first `Disconnected` alone. The late report causes a second one, which
        // would otherwise start yet another connection.
        if (line != "Disconnected" || !std::exchange(once, false)) return;
        // Holds back the reports for the new connection, so that the late one is handled before
        // them.
        const Jam jam(*client);
        EXPECT_EQ(vpn->ConnectAsync({.location = "us"}), sOk);
        EXPECT_EQ(Get<tuva::IVpnServiceConnectionEvents>()->OnStateChanged(State::Disconnected, {}, ""), sOk);
    };
    EXPECT_EQ(vpn->Disconnect({}), sOk);
    EXPECT_THAT(Later(),
                ElementsAre("Disconnected", "request", "Disconnected", "Connecting", "Connected to us"));
    // The late `Disconnected` was announced but must not be taken for the end of the new
    // connection. The last request confirms this: it finds the tunnel up and is answered with
    // `sFalse`.
    EXPECT_TRUE(Info().connectionCreated);
    EXPECT_EQ(vpn->ConnectAsync({}), sFalse);
}

TEST_F(VpnConnectionTest, ConnectsAfterAPendingDisconnection) {
    Connect({.location = "fr"});
    std::optional<Jam> jam(*client);
    auto waiting = DisconnectAside();
    AwaitDisconnecting();
    // Returns at once although the disconnection is still waiting; the new connection is made
    // after that has ended. Hence "request" comes before "Disconnected" below.
    EXPECT_EQ(vpn->ConnectAsync({.location = "us"}), sOk);
    jam.reset();
    EXPECT_EQ(waiting.get(), sOk);
    EXPECT_THAT(Later(), ElementsAre("request", "Disconnected", "Connecting", "Connected to us"));
}

// The tunnel to "fr" was lost while the kill switch was on. Requests wait until it's restored or abandoned,
// unless they need a new connection.
struct LostTunnelTest : VpnConnectionTest {
    LostTunnelTest() {
        // Must precede the connection, which otherwise would have no protection to lose.
        provider->settings.trafficLeakPrevention = true;
        Connect({.location = "fr"});
        Drop();
    }
    void Drop() {
        ASSERT_TRUE(client->DropTunnel());
        Settle();
        // Forgets the lines about the loss, so that tests see just what follows it.
        listener->heard.clear();
    }
    // Replaces the default condition, under which the logic would keep the tunnel and plan
    // nothing. An explicit `Force` is passed on.
    result_t Ask(ConnectionSettings request) {
        if (request.reconnectCondition == ReconnectCondition::None)
            request.reconnectCondition = ReconnectCondition::LocationDiffer;
        return vpn->ConnectAsync(request);
    }
    // Returns text like "us, planned".
    std::string Goal() {
        ConnectionSettings goal;
        bool isPlanned = false;
        if (Get<IVpnConnectionGoal>()->GetGoal(goal, isPlanned) != sOk) return "off";
        return std::string(goal.location) + (isPlanned ? ", planned" : "");
    }
    // Collects until five seconds bring nothing new, as restoring a tunnel and moving it takes
    // several steps. Requests and attempts are left out, but an attempt still counts as news for
    // the loop.
    Lines States() {
        Lines states = Later();
        for (Lines more; !(more = Later()).empty();) states.insert(states.end(), more.begin(), more.end());
        std::erase_if(
            states, [](const std::string& line) { return line == "request" || line.starts_with("attempt"); });
        return states;
    }
};

TEST_F(LostTunnelTest, ConnectsToTheNewLocationOnceTheTunnelIsRestored) {
    EXPECT_EQ(Goal(), "fr");
    // The later request replaces the earlier one, so "nl" never appears. The attempt to hold the
    // protection fails, as no tunnel is up, and must not cancel the plan. The tunnel is first
    // restored to "fr" and then moved, all within one connection.
    EXPECT_EQ(Ask({.location = "nl"}), sOk);
    EXPECT_EQ(Ask({.location = "us"}), sOk);
    EXPECT_EQ(vpn->Disconnect({.holdTrafficLeakPrevention = true}), tuva::eUnspecifiedError);
    EXPECT_EQ(Goal(), "us, planned");
    EXPECT_THAT(States(), ElementsAre("Connected again to fr", "TrafficLeakPrevention", "Connecting",
                                      "Connected to us"));
    EXPECT_EQ(Goal(), "us");
    EXPECT_EQ(client->orders().connectionsCreated, 1u);
}

TEST_F(LostTunnelTest, ConnectsToTheNewLocationWhenReconnectingFails) {
    // The client gives up after one attempt, so there is no tunnel to move and the planned
    // location gets a new connection.
    client->Change([](VpnSetup& setup) { setup.attemptsAllowed = 1; });
    EXPECT_EQ(Ask({.location = "us"}), sOk);
    EXPECT_THAT(States(), ElementsAre("Disconnected: NetworkError", "Connecting", "Connected to us"));
}

TEST_F(LostTunnelTest, KeepsTheTunnelWhenTheUserReturnsToItsLocation) {
    EXPECT_EQ(Ask({.location = "us"}), sOk);
    // The lost tunnel already leads to "fr", so this request has nothing to do except cancel the
    // plan. Without that, the restored tunnel would move to "us".
    EXPECT_EQ(Ask({.location = "fr"}), sFalse);
    EXPECT_THAT(States(), ElementsAre("Connected again to fr"));
}

TEST_F(LostTunnelTest, DropsThePlannedRequestWhenDisconnecting) {
    EXPECT_EQ(Ask({.location = "us"}), sOk);
    EXPECT_EQ(vpn->Disconnect({}), sOk);
    // No connection is wanted any more, so there must be no goal, neither the lost location nor
    // the planned one.
    EXPECT_EQ(Goal(), "off");
    EXPECT_THAT(States(), ElementsAre("Disconnected"));
}

TEST_F(LostTunnelTest, DropsThePlannedRequestWhenTheProductStops) {
    EXPECT_EQ(Ask({.location = "us"}), sOk);
    GoToStop();
    // The stop cancels the plan but not the goal of the existing connection. A further request is
    // then refused instead of being planned.
    EXPECT_EQ(Goal(), "fr");
    EXPECT_EQ(Ask({.location = "us"}), sFalse);
}

TEST_F(LostTunnelTest, DisconnectsOnlyIfANewConnectionIsNeeded) {
    // The first case forces a new connection, the second adds a proxy location, which a reused
    // connection can't take. So both end the lost tunnel at once, without "Connected again to fr".
    const ConnectionSettings kCases[] = {
        {.location = "fr", .reconnectCondition = ReconnectCondition::Force},
        {.location = "us", .proxyLocation = "nl"},
    };
    for (const ConnectionSettings& request : kCases) {
        EXPECT_EQ(Ask(request), sOk);
        EXPECT_THAT(States(), ElementsAre("Disconnected", "Connecting",
                                          "Connected to " + std::string(request.location)));
        // Loses the new tunnel too, so that the next case starts from the same state.
        Drop();
    }
}

TEST_F(VpnConnectionTest, ConnectsToTheLocationOfTheSecondRequest) {
    provider->settings.trafficLeakPrevention = true;  // has no effect until a tunnel is up
    ASSERT_EQ(vpn->ConnectAsync({.location = "fr"}), sOk);
    ASSERT_EQ(vpn->ConnectAsync({.location = "us", .reconnectCondition = ReconnectCondition::LocationDiffer}),
              sOk);
    Lines states = Later();
    std::erase(states, "request");
    // The first connection isn't up yet, so it can't be blocked and reused. It ends in
    // `Disconnected` despite the kill switch.
    EXPECT_THAT(states, ElementsAre("Connecting", "Disconnected", "Connecting", "Connected to us"));
}

// A reconnection from "fr" to "us" waits for the old tunnel to end, with or without the kill switch.
struct OvertakenReconnectionTest : VpnConnectionTest, testing::WithParamInterface<bool> {
    OvertakenReconnectionTest() {
        provider->settings.trafficLeakPrevention = GetParam();
        Connect({.location = "fr"});
        // Holds back the report that the old tunnel has ended. The trace then shows that the
        // reconnection has started to wait for it, which is the moment at which the tests step in.
        jam.emplace(*client);
        EXPECT_EQ(Ask("us"), sOk);
        AwaitTrace(GetParam() ? "Try blocking" : "Disconnecting started");
    }
    result_t Ask(const char* location, ReconnectCondition condition = ReconnectCondition::LocationDiffer) {
        return vpn->ConnectAsync({.location = location, .reconnectCondition = condition});
    }
    // Releases the client and returns what happens from then on, without the requests.
    Lines GoOn() {
        jam.reset();
        Lines heard = Later();
        std::erase(heard, "request");
        return heard;
    }
    // The state announced when the old tunnel ends, and therefore the first line that `GoOn`
    // returns.
    const std::string down = GetParam() ? "TrafficLeakPrevention" : "Disconnected";
    // As a member of the derived fixture it is destroyed before the client, so the client's thread
    // is released even if a test ends early.
    std::optional<Jam> jam;
};
INSTANTIATE_TEST_SUITE_P(KillSwitch, OvertakenReconnectionTest, testing::Bool());

TEST_P(OvertakenReconnectionTest, StaysDisconnectedAfterALaterDisconnectRequest) {
    // The unusual scenario serves as a mark: the traces may already contain a disconnection by the
    // reconnection, but none with this reason.
    auto waiting = DisconnectAside({ConnectionScenario::PowerOff});
    AwaitTrace("Action reason: PowerOff");
    // The later request wins, so "us" never connects. Without the kill switch `down` is
    // "Disconnected" too, and the line then appears twice.
    EXPECT_THAT(GoOn(), ElementsAre(down, "Disconnected"));
    EXPECT_EQ(waiting.get(), sOk);
    EXPECT_EQ(client->tunnel()->state, State::Disconnected);
}

// Runs with the kill switch alone, because there is no protection to hold without it.
struct BlockingReconnectionTest : OvertakenReconnectionTest {};
INSTANTIATE_TEST_SUITE_P(KillSwitch, BlockingReconnectionTest, testing::Values(true));

TEST_P(BlockingReconnectionTest, ContinuesWhenDisconnectingFails) {
    // A failed disconnection must not count as a later request that cancels the reconnection to
    // "us".
    EXPECT_EQ(vpn->Disconnect({.holdTrafficLeakPrevention = true}), tuva::eUnspecifiedError);
    EXPECT_THAT(GoOn(), ElementsAre(down, "Connecting", "Connected to us"));
}

TEST_P(OvertakenReconnectionTest, ConnectsToTheLastRequestedLocationEvenIfItIsTheOldOne) {
    EXPECT_EQ(Ask("nl"), sOk);
    // The old tunnel is already being ended, so even a return to its location needs a reconnection
    // and gives `sOk`. The request with `None` is refused and doesn't replace "fr".
    EXPECT_EQ(Ask("fr"), sOk);
    EXPECT_EQ(Ask("de", ReconnectCondition::None), sFalse);
    EXPECT_THAT(GoOn(), ElementsAre(down, "Connecting", "Connected to fr"));
}

TEST_P(OvertakenReconnectionTest, CreatesANewConnectionEvenIfAForcedRequestIsReplaced) {
    EXPECT_EQ(Ask("de", ReconnectCondition::Force), sOk);
    // Replaces the location but not the demand for a new connection. With the kill switch on, "nl"
    // alone would have reused the first one, and the count would stay at 1.
    EXPECT_EQ(Ask("nl"), sOk);
    EXPECT_EQ(GoOn().back(), "Connected to nl");
    EXPECT_EQ(client->orders().connectionsCreated, 2u);
}

TEST_F(VpnConnectionTest, ReportsTheActualStateDespiteConcurrentCallers) {
    provider->settings.trafficLeakPrevention = true;
    // Without delays, connections come up and change while the callers are still running.
    client->Change([](VpnSetup& setup) { setup.connectMs = setup.attemptMs = 0; });
    // The results of connecting depend on which caller comes first, so they are ignored.
    // Disconnecting must succeed whatever the others do.
    const std::function<void()> kCallers[] = {
        [&] { std::ignore = vpn->ConnectAsync({.location = "fr"}); },
        [&] {
            std::ignore = vpn->ConnectAsync(
                {.location = "us", .reconnectCondition = ReconnectCondition::LocationDiffer});
        },
        [&] {
            std::ignore =
                vpn->ConnectAsync({.location = "nl", .reconnectCondition = ReconnectCondition::Force});
        },
        [&] { EXPECT_EQ(vpn->Disconnect({}), sOk); },
        [&] { EXPECT_EQ(vpn->Disconnect({}), sOk); },
        [&] { client->DropTunnel(); },
    };
    for (int round = 0; round < 20; ++round) {
        {
            // The threads are joined at the end of this block, so no caller is active when the
            // states are compared.
            std::vector<std::jthread> threads;
            for (const auto& caller : kCallers)
                threads.emplace_back([&] {
                    for (int i = 0; i < 5; ++i) caller();
                });
        }
        // Advance the clock if anything still waits for a timeout.
        while (!timer->AwaitDue(std::chrono::steady_clock::now() + 100ms)) machine.clock().Advance(30s);
        const ConnectionInfo info = Info();
        // The logic, the client and the subscriber must agree once everything has come to rest,
        // whichever caller was last.
        ASSERT_EQ(info.state, client->tunnel()->state);
        ASSERT_EQ(info.state, listener->last.state);
        ASSERT_EQ(info.connectionCreated, !IsDisconnected(info.state));
    }
}

}  // namespace
}  // namespace bl::vpn
