/*
 * Runs the readiness, known problems, dashboard location, startup connection and statistics logics
 * together against a fake client and a clock moved by hand. Tests fire system events or change
 * what the client will answer, let the work settle, and then compare logged announcements, the
 * connection's state or the client's orders. The logics influence each other: location lists make
 * the VPN ready, readiness starts the startup connection, and a known problem blocks requests or
 * ends reconnecting. Fakes are put in place before the logics are created, and Start sets the
 * provider before it announces startup and the internet.
 */
#include <future>

#include "bl/notifications/balloons.h"
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/known_problems.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/regional_settings.h"
#include "bl/vpn_features/connection_balloons.h"
#include "connection_statistics.h"
#include "testing/fake_feature_usage.h"
#include "tuva/host/modern_standby.h"
#include "tuva/host/power.h"
#include "tuva/host/vpn_results.h"
#include "vpn_logics_fixture.h"

namespace bl::vpn {

extern const LogicRegistryRecord kDashboardLocationSettingsManager, kVpnReadinessStateProvider,
    kKnownInfraProblemsProvider, kVpnDisconnectorByRestrictions, kVpnStartupConnectionLogic,
    kVpnConnectionStatistics;

namespace {

using host::VpnSetup;
using vpn_client_facade::RequestKind;
using enum InfraProblem;
using enum VpnReadinessState;

// States and problems go to separate logs, so a test can check the order of one without listing
// the other.
struct News final : tuva::Implements<IVpnReadinessStateProviderEvents, IKnownInfraProblemsProviderEvents> {
    result_t OnReadinessStateChanged(VpnReadinessState state) override { return states.Add(GetName(state)); }
    result_t OnInfraProblem(InfraProblem problem) override { return problems.Add(GetName(problem)); }
    result_t OnInfraProblemRevoked() override { return problems.Add("revoked"); }
    Log states, problems;
};

// Balloons and cache invalidations share one log. Revoking a balloon isn't logged, so exact
// comparisons of the log don't notice it.
struct Neighbours final
    : tuva::Implements<IUserActivityBalloons, IVpnProviderRegionalSettingsCacheInvalidator>,
      Log {
    result_t PublishBalloon(std::uint32_t id, const tuva::any_struct_t& params, std::string_view tag,
                            std::uint32_t displayType) override {
        EXPECT_EQ(std::tuple(id, tag, displayType), std::tuple(0x300D0u, "VpnConnection", 1u));
        return Add(GetName(tuva::Cast<VpnCannotConnectParams>(params).reason));
    }
    result_t RevokeByTag(std::string_view) override { return sOk; }
    result_t InvalidateCache() override { return Add("invalidated"); }
};

struct ReadinessTest : VpnLogicsTest {
    ReadinessTest() {
        Put<IUserActivityBalloons>(neighbours);
        Put<IVpnProviderRegionalSettingsCacheInvalidator>(neighbours);
        Put<IFeatureUsageControlFactory>(usage);
        PutEvents<tuva::ISystemPowerEvents>();
        PutEvents<tuva::IModernStandbyEvents>();
        for (const auto* record :
             {&kDashboardLocationSettingsManager, &kVpnReadinessStateProvider, &kKnownInfraProblemsProvider,
              &kVpnDisconnectorByRestrictions, &kVpnStartupConnectionLogic, &kVpnConnectionStatistics})
            Register(*record);
        // The logics are created before the news is subscribed, so whatever they announce during
        // creation isn't logged.
        container().CreateAllRegistered();
        Subscribe<IVpnReadinessStateProviderEvents>(news.get());
        Subscribe<IKnownInfraProblemsProviderEvents>(news.get());
    }
    // The stop is announced and settled here, while the fakes held by this fixture still exist;
    // they are released after this body has run.
    ~ReadinessTest() override {
        GoToStop();
        Settle();
    }

    void Start(VpnProvider provider = Pango) {
        Use(provider);
        Fire(&IStartupEvent::OnStartup, true);
        SetInternet(true);
    }
    // Doesn't settle, so a test can stop the product while other threads are still calling it.
    void GoToStop() {
        stopping = true;
        Fire(&IGoingToStopEvent::OnGoingToStop);
    }
    void SetInternet(bool available) {
        Fire(&IInternetStateEvents::OnInternetStateChanged,
             available ? InternetState::Available : InternetState::NotAvailable);
        Settle();
    }
    // When releasing, the flag is cleared before the held requests are answered, so that a request
    // made in response isn't held again.
    void HoldLists(bool held = true) {
        client->Change([&](VpnSetup& setup) { setup.regionsRequests.held = held; });
        if (!held) client->AnswerHeldRequests();
        Settle();
    }
    // Publishes the error directly, so no request of this kind has to be made, and lists that are
    // held stay held.
    void FailRequest(RequestKind request, result_t error) {
        tuva::Check(Get<IInfraRequestErrorPublisher>()->PublishError({request, tuva::Code(error)}));
        Settle();
    }
    void SetProblem(std::optional<InfraProblem> problem) {
        client->Change([&](VpnSetup& setup) { setup.knownProblem = problem; });
    }
    // Asks for the problems at once instead of waiting for a check by the logics. SetProblem alone
    // changes only what the next check will find.
    void Report(std::optional<InfraProblem> problem) {
        SetProblem(problem);
        tuva::Check(Get<vpn_client_facade::IKnownProblemsRequester>()->GetProblems({}));
        Settle();
    }
    void Connect(const ConnectionSettings& request = {}) {
        tuva::Check(Get<IVpnConnectionController>()->ConnectAsync(request));
        Settle();
    }
    void Disconnect() {
        tuva::Check(Get<IVpnConnectionController>()->Disconnect({}));
        Settle();
    }
    // The first attempt to reconnect comes two seconds after the drop. A failed assertion leaves
    // only this helper, and the calling test goes on.
    void DropUntilFirstAttempt() {
        ASSERT_TRUE(client->DropTunnel());
        Advance(2s);
    }

    // Unlike Info, this doesn't wait for pending work first.
    VpnReadinessState State() {
        VpnReadinessState state{};
        tuva::Check(Get<IVpnReadinessStateProvider>()->GetState(state));
        return state;
    }
    ConnectionInfo Info() {
        ConnectionInfo info;
        Settle();
        tuva::Check(Get<IVpnConnectionController>()->GetConnectionInfo(info));
        return info;
    }
    // The probe is a real request for the features: when it isn't blocked it goes out, so it is
    // settled before returning.
    bool AreRequestsBlocked() {
        const result_t result = Get<vpn_client_facade::IFeaturesRequester>()->GetFeatures();
        return Settle(), result == tuva::eProhibited;
    }

    const InterfacePtr<News> news = tuva::Make<News>();
    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
    const InterfacePtr<FakeFeatureUsage> usage = tuva::Make<FakeFeatureUsage>();
};

// --- Readiness

TEST_F(ReadinessTest, FollowsTheInternetAndTheLocationLists) {
    EXPECT_EQ(State(), InfraError);
    HoldLists();
    Start();
    EXPECT_THAT(news->states.Take(), ElementsAre("NetworkError", "CheckInProgress"));
    // Once the lists have arrived they are kept. Repeating the available state announces nothing,
    // and regained internet leads straight to Ready without another check.
    HoldLists(false);
    SetInternet(true);
    SetInternet(false);
    SetInternet(true);
    EXPECT_THAT(news->states.Take(), ElementsAre("Ready", "NetworkError", "Ready"));
}

TEST_F(ReadinessTest, ReportsErrorsOnlyForMissingLists) {
    HoldLists();
    Start();
    // The steps build on each other. Cancelled requests, sFalse and failures of features or
    // profile regions change nothing. A failed proxy list is an error until the provider turns out
    // not to support it; that settles the proxy list, and only the regions are missing. After the
    // same answer for the regions nothing is missing, so the last failure is ignored.
    const struct {
        RequestKind request;
        result_t error;
        VpnReadinessState state;
    } steps[] = {
        {RequestKind::Regions, tuva::eOperationCancelled, CheckInProgress},
        {RequestKind::Regions, sFalse, CheckInProgress},
        {RequestKind::Features, kCouldntConnect, CheckInProgress},
        {RequestKind::ProfileRegions, kCouldntConnect, CheckInProgress},
        {RequestKind::ProxyRegions, kCouldntConnect, InfraError},
        {RequestKind::ProxyRegions, vpn_client_facade::eNotSupportedByVpnProvider, CheckInProgress},
        {RequestKind::Regions, kCouldntConnect, InfraError},
        {RequestKind::Regions, vpn_client_facade::eNotSupportedByVpnProvider, Ready},
        {RequestKind::Regions, kCouldntConnect, Ready},
    };
    // The index printed on failure is the step's position in the table, counted from zero.
    for (const auto& step : steps) {
        FailRequest(step.request, step.error);
        EXPECT_EQ(State(), step.state) << &step - steps;
    }
}

TEST_F(ReadinessTest, IgnoresErrorsUntilTenSecondsAfterDisconnecting) {
    HoldLists();
    Start();
    news->states.Take();
    Connect();
    SetInternet(false);
    Disconnect();
    // The second connection starts one second before the pause would end and must cancel it.
    // Otherwise the error would be announced a second into that connection. After the second
    // disconnection the full ten seconds count again: silence at 9999 ms, NetworkError one
    // millisecond later.
    Advance(9s);
    Connect();
    Advance(1min);
    Disconnect();
    Advance(9999ms);
    EXPECT_THAT(news->states.Take(), ElementsAre("Ready"));
    Advance(1ms);
    EXPECT_THAT(news->states.Take(), ElementsAre("NetworkError"));
}

TEST_F(ReadinessTest, RequestsTheListsAgainWhenTheRegionIsUnsupported) {
    Start();
    HoldLists();
    client->Change(
        [](VpnSetup& setup) { setup.connectFailure = ConnectionStateReason::RegionIsNotSupported; });
    Connect();
    // By then the pause that follows a connection is over, so the state shows that the lists are
    // being requested again.
    Advance(10s);
    EXPECT_EQ(State(), CheckInProgress);
    HoldLists(false);
    EXPECT_EQ(State(), Ready);
}

TEST_F(ReadinessTest, RequestsTheListsAgainWhenAStatementIsAccepted) {
    consent->allowedFeatures.clear();
    Start();
    // Allowing the feature again doesn't fetch the lists by itself, and neither does a refused
    // statement: the second pass still finds CheckInProgress. Only the accepted statement leads to
    // Ready.
    consent->allowedFeatures = {0x440393A6};
    for (const bool accepted : {false, true}) {
        EXPECT_EQ(State(), CheckInProgress);
        Answer("PangoVpnStatement", accepted);
    }
    EXPECT_EQ(State(), Ready);
}

// --- Known problems

TEST_F(ReadinessTest, BlocksRequestsWhileTheProviderIsDisabled) {
    HoldLists();
    SetProblem(VpnProviderDisabled);
    Start();
    // The failed request makes the logic look for known problems, and what it finds blocks further
    // requests.
    FailRequest(RequestKind::Regions, kCouldntConnect);
    EXPECT_TRUE(AreRequestsBlocked());
    HoldLists(false);
    // The check after an hour finds the same problem, which is neither announced nor answered with
    // an invalidation a second time.
    Advance(1h);
    EXPECT_THAT(news->problems.Take(), ElementsAre("VpnProviderDisabled"));
    EXPECT_THAT(neighbours->Take(), ElementsAre("invalidated"));
    InfraProblem problem{};
    EXPECT_EQ(Get<IKnownInfraProblemsProvider>()->GetProblem(problem), sOk);
    EXPECT_EQ(problem, VpnProviderDisabled);

    SetProblem(std::nullopt);
    // Checks come an hour apart, so the lifted problem goes unnoticed for 59 minutes.
    Advance(59min);
    EXPECT_EQ(State(), InfraError);
    Advance(1min);
    EXPECT_EQ(State(), Ready);  // so the lists were requested after the block was lifted
    EXPECT_EQ(Get<IKnownInfraProblemsProvider>()->GetProblem(problem), sFalse);

    // With no problem left the hourly checks have ended, so the new one isn't found even after two
    // hours.
    SetProblem(VpnProviderDisabled);
    Advance(2h);
    EXPECT_THAT(news->problems.Take(), ElementsAre("revoked"));
}

TEST_F(ReadinessTest, UnblocksRequestsWhenNoProblemIsReported) {
    Start();
    Report(VpnProviderDisabled);
    // A connection revokes the announced problem but not the block, which lasts until a check
    // finds no problem.
    Connect();
    EXPECT_THAT(news->problems.Take(), ElementsAre("VpnProviderDisabled", "revoked"));
    EXPECT_TRUE(AreRequestsBlocked());
    SetProblem(std::nullopt);
    Advance(1h);
    EXPECT_FALSE(AreRequestsBlocked());
    SetProblem(VpnProviderDisabled);
    Advance(1h);
    EXPECT_THAT(news->problems.Take(), IsEmpty());
}

TEST_F(ReadinessTest, IgnoresLocationProblemsWhileReconnectingAfterAFailedRequest) {
    client->Change([](VpnSetup& setup) {
        setup.reconnectionCause = vpn_client_facade::ReconnectionCause::InfraRequestError;
        setup.attemptsNeeded = 3;
    });
    Start();
    Connect();
    // The first attempt asks for problems and finds this one, which must be ignored: the tunnel is
    // being rebuilt because of a failed request. The next value would appear in the log if the
    // second attempt asked too.
    SetProblem(VpnNodeLocationUnavailableForAllUsers);
    DropUntilFirstAttempt();
    SetProblem(VpnUnavailableFromUserRegion);
    Advance(2s);  // the second attempt doesn't ask for problems
    // This problem isn't tied to a location, so it is announced even now, but it neither stops the
    // reconnecting nor blocks requests. The third attempt succeeds and revokes it, and from then
    // on a location problem is announced as usual.
    Report(VpnUnavailableForAllUsers);
    EXPECT_EQ(Info().state, ConnectionState::Reconnecting);
    EXPECT_FALSE(AreRequestsBlocked());
    Advance(2s);
    Report(VpnNodeLocationUnavailableForAllUsers);
    EXPECT_THAT(news->problems.Take(),
                ElementsAre("VpnUnavailableForAllUsers", "revoked", "VpnNodeLocationUnavailableForAllUsers"));
}

TEST_F(ReadinessTest, StopsReconnectingWhenTheProviderIsDisabled) {
    Change([](auto& settings) { settings.killSwitchEnabled = true; });
    Start();
    Connect();
    // An established tunnel survives the problem. It is cleared again so that the drop below
    // starts without one, and the first attempt discovers it.
    Report(VpnProviderDisabled);
    EXPECT_EQ(Info().state, ConnectionState::Connected);
    Report(std::nullopt);

    SetProblem(VpnProviderDisabled);
    DropUntilFirstAttempt();
    // Reconnecting ends for good here, although the kill switch is on.
    const ConnectionInfo info = Info();
    EXPECT_EQ(info.state, ConnectionState::Disconnected);
    EXPECT_EQ(info.scenario, ConnectionScenario::InfraKnownProblem);
    EXPECT_EQ(info.stateReason, ConnectionStateReason::UnsupportedNetworkError);
}

// --- The user's location

struct DashboardTest : ReadinessTest {
    // A missing value shows as "-", an empty one as nothing: {"us", "nl"} gives "us|nl|-|-".
    static std::string Describe(const LocationSettings& choice) {
        return std::string(choice.location + "|" + choice.proxyLocation.value_or("-") + "|" +
                           choice.profile.value_or("-") + "|" + choice.reserved.value_or("-"));
    }
    result_t Choose(const LocationSettings& choice) {
        return Get<IDashboardLocationSettingsManager>()->SetLocationSettings(choice);
    }
    // The choice is copied before the work settles, so the text shows what this call returned, not
    // what it may have set off.
    std::string Shown() {
        LocationSettings choice;
        tuva::Check(Get<IDashboardLocationSettingsManager>()->GetLocationSettings(choice));
        return Settle(), Describe(choice);
    }
    bool IsSwitched() {
        return Stored<bool>("DashboardLocationSettingsManager", "VpnProviderIsSwitched").value_or(false);
    }
};

TEST_F(DashboardTest, AcceptsAndShowsOnlyWhatTheFeaturesAllow) {
    EXPECT_EQ(Choose({"us_New_York"}), tuva::Result(0x80000061));
    EXPECT_EQ(Choose({"", "de"}), tuva::Result(0x80000061));
    // An empty proxy location counts as no choice, so it is accepted even though a real one is
    // refused.
    EXPECT_EQ(Choose({"", ""}), sOk);
    EXPECT_EQ(Choose({}), sOk);
    // Written past the manager, which would refuse these values. Reading hides what the provider
    // doesn't allow without erasing it: the same stored choice appears in part with SdWanGlobal
    // and in full with Pango.
    Change([](auto& settings) { settings.location = {"us", "nl", "Streaming", "x"}; });
    EXPECT_EQ(Shown(), "|-|-|-");
    Use(SdWanGlobal);
    EXPECT_EQ(Shown(), "us|-|-|x");
    Use(Pango);
    EXPECT_EQ(Shown(), "us|nl|Streaming|x");

    LoseSettings();
    LocationSettings unused;
    EXPECT_EQ(Choose({"fr"}), tuva::eNotFound);
    EXPECT_EQ(Get<IDashboardLocationSettingsManager>()->GetLocationSettings(unused), tuva::eNotFound);
}

TEST_F(DashboardTest, ClearsAMissingLocationOnceAfterAProviderSwitch) {
    HoldLists();
    Start(SdWanGlobal);
    EXPECT_FALSE(IsSwitched());
    ASSERT_EQ(Choose({"is_Reykjavik", "nl", "Torrent"}), sOk);
    Use(Pango);
    EXPECT_EQ(Shown(), "is_Reykjavik|nl|Torrent|-");  // the list hasn't arrived yet
    HoldLists(false);
    // The location is now known to be missing, but saving the cleared choice fails. The old
    // location and the switch flag must both survive, so that the next read can try again.
    machine.Fail("CreateFileW", {.error = 5, .about = "Settings"});
    EXPECT_EQ(Shown(), "is_Reykjavik|nl|Torrent|-");
    EXPECT_TRUE(IsSwitched());
    EXPECT_EQ(Shown(), "|nl|Torrent|-");
    EXPECT_FALSE(IsSwitched());

    // The clearing happens once for each switch. With the flag gone, a missing location chosen
    // afterwards is left alone.
    ASSERT_EQ(Choose({"is_Reykjavik"}), sOk);
    EXPECT_EQ(Shown(), "is_Reykjavik|-|-|-");
    // This location exists after the switch, so only the flag is cleared.
    ASSERT_EQ(Choose({"fr_Paris"}), sOk);
    Use(SdWanGlobal);
    EXPECT_EQ(Shown(), "fr_Paris|-|-|-");
    EXPECT_FALSE(IsSwitched());

    ASSERT_EQ(Choose({"us"}), sOk);  // anywhere in that country
    Use(Pango);
    EXPECT_EQ(Shown(), "us|-|-|-");
    EXPECT_FALSE(IsSwitched());
}

// Each refusal leaves no provider for a moment. The comparison is with the last real one, so
// returning to Pango is no switch, while RuvuVpn is one.
TEST_F(DashboardTest, DetectsAProviderSwitchAfterAMomentWithoutProvider) {
    Answer("PangoVpnStatement", true);
    Answer("PangoVpnStatement", false);
    Answer("PangoVpnStatement", true);
    Answer("PangoVpnStatement", false);
    EXPECT_FALSE(IsSwitched());
    Answer("RuvuVpnStatement", true);
    EXPECT_TRUE(IsSwitched());
}

// --- The connection at startup

struct StartupTest : ReadinessTest {
    StartupTest() {
        Change([](auto& settings) { settings.appLaunchConnection.enabled = true; });
    }
    // The count covers the whole test and never falls on a disconnection, so a result that stays
    // at 1 proves that no second connection was made.
    std::uint32_t Connections() { return Settle(), client->orders().connectionsCreated; }
};

TEST_F(StartupTest, ConnectsOncePerStartupWhenReady) {
    Change([](auto& settings) { settings.location = {"us_New_York", "nl"}; });
    HoldLists();
    Start();
    EXPECT_EQ(Connections(), 0);
    HoldLists(false);
    const ConnectionInfo info = Info();
    EXPECT_EQ(info.scenario, ConnectionScenario::InitiateVpnConnectionAtStartup);
    EXPECT_EQ(info.location + " via " + info.proxyLocation.value(), "us_New_York via nl");

    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);  // the tunnel stays
    EXPECT_EQ(Connections(), 1);
    // The VPN becomes ready again after this, but the startup connection was already used up. A
    // wake-up with the option turned off adds none either.
    Disconnect();
    Advance(10s);
    SetInternet(false);
    SetInternet(true);
    Change([](auto& settings) { settings.appLaunchConnection.enabled = false; });
    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    EXPECT_EQ(Connections(), 1);
}

TEST_F(StartupTest, DoesNotConnectIfTurnedOffWhileWaiting) {
    HoldLists();
    Start();
    // The option must be read again when the VPN gets ready, not just at startup.
    Change([](auto& settings) { settings.appLaunchConnection.enabled = false; });
    HoldLists(false);
    EXPECT_EQ(State(), Ready);
    EXPECT_EQ(Connections(), 0);
}

TEST_F(StartupTest, NotifiesOnceAndGivesUpWhenItCannotConnect) {
    HoldLists();
    Start();
    // The failure publishes one balloon and ends the waiting. The later loss of internet adds no
    // second balloon, and the lists come too late for a connection.
    FailRequest(RequestKind::Regions, kCouldntConnect);
    SetInternet(false);
    SetInternet(true);
    HoldLists(false);
    EXPECT_EQ(State(), Ready);
    EXPECT_THAT(neighbours->Take(), ElementsAre("ServiceError"));
    EXPECT_EQ(Connections(), 0);
}

// The default regions arrive before the profile's own. LocationsProvider then announces the profile's name in
// lowercase.
TEST_F(StartupTest, ConnectsWithAProfileBeforeItsOwnRegionsArrive) {
    Change([](auto& settings) { settings.location = {.location = "us_New_York", .profile = "Streaming"}; });
    client->Change([](VpnSetup& setup) { setup.profilesRequests.held = true; });
    HoldLists();
    Start();
    SetInternet(false);
    // Both held flags stay set, so this answers just the requests made so far. The internet
    // returns afterwards, which makes the VPN ready with the default regions alone.
    client->AnswerHeldRequests();
    Settle();
    SetInternet(true);
    EXPECT_EQ(Info().state, ConnectionState::Connected);
    // The profile must keep the spelling the user chose, not the lowercase one.
    EXPECT_EQ(client->orders().connection.value().profile, "Streaming");
}

// Stops the product after different numbers of wake-ups, dropped tunnels, and provider changes.
struct StartAndStopTest : StartupTest, testing::WithParamInterface<int> {};

TEST_P(StartAndStopTest, StopsCleanlyAtAnyTime) {
    client->Change([](VpnSetup& setup) { setup.attemptMs = 0, setup.attemptsNeeded = 3; });
    Change([](auto& settings) { settings.location = {"us_New_York", "nl", "Streaming"}; });
    Use(Pango);
    const auto readiness = Get<IVpnReadinessStateProvider>();
    const auto dashboard = Get<IDashboardLocationSettingsManager>();
    std::atomic<bool> over = false;
    // A second thread keeps reading the location and refreshing the readiness, so the events and
    // the stop below meet calls in progress.
    auto user = std::async(std::launch::async, [&] {
        for (LocationSettings choice; !over; std::this_thread::yield()) {
            std::ignore = dashboard->GetLocationSettings(choice);
            std::ignore = readiness->Refresh();
        }
    });
    // Fired directly because Start would settle the work, and the rounds are meant to overlap with
    // it.
    Fire(&IStartupEvent::OnStartup, true);
    Fire(&IInternetStateEvents::OnInternetStateChanged, InternetState::Available);
    for (int round = 0; round < GetParam(); ++round) {
        // Two rounds with the provider disabled are followed by one without a problem, while the
        // provider alternates with every round.
        SetProblem(round % 3 == 2 ? std::nullopt : std::optional(VpnProviderDisabled));
        Fire(&tuva::IModernStandbyEvents::OnStandbyLeft);
        // Waits for a tunnel to drop, but not forever: a blocked or stopped connection may never
        // bring one up.
        for (int tries = 0; tries < 2000 && !client->DropTunnel(); ++tries) std::this_thread::yield();
        Decide(round % 2 ? Pango : SdWanGlobal);
        machine.clock().Advance(1h);
    }
    GoToStop();
    // The user thread ends only after the stop was announced, and the flag must be set before get,
    // which waits for the thread and passes on its exceptions.
    over = true;
    user.get();
    Settle();

    // After the stop two more hours must add nothing to the traces; text from here on would come
    // from a timer that outlived it.
    const std::size_t before = Traces().size();
    Advance(2h);
    EXPECT_EQ(Traces().substr(before), "") << "a timer is left";
}
INSTANTIATE_TEST_SUITE_P(Rounds, StartAndStopTest, testing::Values(0, 1, 2, 4, 20));

// --- Statistics

TEST_F(ReadinessTest, RecordsOnlyStartupWiFiAndBrowserConnections) {
    Start();
    // Connects with the scenario and turns the recorded events into text. A single location gives
    // "location|profile|provider|trigger", a connection through a proxy gives
    // "proxy>location|provider|trigger" without the profile, and an unrecorded scenario gives an
    // empty string.
    const auto recorded = [&](ConnectionScenario scenario) {
        Connect({.scenario = scenario});
        std::string text;
        for (const auto& event : usage->Take()) {
            EXPECT_EQ(event.feature + u" " + event.second + event.trackingId, u"VPNConnection 22");
            text += tuva::text::Utf16ToUtf8(event.first);
            if (const auto* one = event.data.As<LocationConnectionStatistic>())
                text += " " + one->location + "|" + one->profile + "|" + one->provider + "|" + one->trigger;
            if (const auto* two = event.data.As<MultiHopConnectionStatistic>())
                text +=
                    " " + two->proxyLocation + ">" + two->location + "|" + two->provider + "|" + two->trigger;
        }
        return text;
    };
    using enum ConnectionScenario;
    for (const auto scenario : {ExplicitClientRequest, ClientRequest, ConnectionScenario{11}, PowerOn})
        EXPECT_EQ(recorded(scenario), "");
    // Without a location, profile or accepted statement these fields stay empty, and only the
    // trigger is filled in.
    EXPECT_EQ(recorded(InitiateVpnConnectionAtStartup), "26 |||ProductStartup");
    Answer("PangoVpnStatement", true);
    Change([](auto& settings) { settings.location = {.location = "us", .profile = "Streaming"}; });
    EXPECT_EQ(recorded(BankScenario), "26 us|Streaming|Pango|Browser");
    // The added proxy location turns the same choice into a multi-hop event, so the profile is no
    // longer reported.
    Change([](auto& settings) { settings.location.proxyLocation = "nl"; });
    EXPECT_EQ(recorded(AutostartOnInsecureWiFiNetwork), "29 nl>us|Pango|WiFi");
}

}  // namespace
}  // namespace bl::vpn
