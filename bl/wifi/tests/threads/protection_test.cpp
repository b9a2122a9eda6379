// Tests the three logics of Wi-Fi protection together, with fakes for everything else.
#include <thread>

#include "bl/core/lifecycle.h"
#include "bl/notifications/balloons.h"
#include "bl/partner/base_product.h"
#include "bl/partner/hux_facade_events.h"
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/feedback.h"
#include "bl/wifi/connection_precondition.h"
#include "bl/wifi/protection_state.h"
#include "protection_controller.h"
#include "protection_notifications.h"
#include "testing/product_settings_test.h"

namespace bl::wifi {

extern const product_platform::LogicRegistryRecord kWiFiNetworkSettingsManager, kWiFiProtectionController,
    kWiFiProtectionState;

namespace {

using namespace product_platform;
using namespace vesp;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using Action = VpnAutoConnectAction;
using Flaw = WlanSecurityFlaw;
using Scenario = ConnectionScenario;
using Ids = std::vector<std::uint32_t>;

WirelessNetworkInfo Insecure(const char16_t* ssid, tuva::vector_t<Flaw> flaws = {Flaw::NoPassword}) {
    return {.ssid = ssid, .reputation = {.securingType = WlanSecuringType::Unsecure, .flaws = flaws}};
}
WirelessNetworkInfo Secure(const char16_t* ssid) {
    return {.ssid = ssid, .reputation = {.securingType = WlanSecuringType::Secure}};
}

struct Question final : tuva::Implements<IActionRequest> {
    result_t Revoke() override { return revoked = true, sOk; }
    InsecureWiFiDecision& decision() { return tuva::Cast<InsecureWiFiDecision>(*payload); }

    tuva::any_struct_t* payload = nullptr;
    InterfacePtr<IActionRequestCallback> callback;
    bool revoked = false;
};

struct Neighbours final
    : tuva::Implements<IWirelessInfo, IVpnReadinessStateProvider, IVpnConnectionController,
                       IVpnFeedbackController, IDashboardLocationSettingsManager, IUserActivityBalloons,
                       IModernAlertsSink, ICompatibleBaseProductController, IConnectionPrecondition,
                       IConnectionPreconditionPrompt> {
    result_t GetConnectedNetworks(tuva::vector_t<WirelessNetworkInfo>& out) override {
        return out = networks, sOk;
    }

    result_t GetState(VpnReadinessState& out) override { return out = readiness, readinessResult; }
    result_t Refresh() override { return sOk; }

    result_t ConnectAsync(const ConnectionSettings& request) override {
        return requests.push_back(request), connectResult;
    }
    result_t Disconnect(const DisconnectSettings&) override { return sOk; }
    result_t GetConnectionInfo(ConnectionInfo& out) override { return out = {.state = state}, sOk; }
    result_t GetEndOfLifeText(tuva::string8_t&) override { return sOk; }

    result_t GetActiveTrigger(VpnFeedbackTrigger&) override { return sOk; }
    result_t IncrementTrigger(VpnFeedbackTrigger trigger) override { return hits.push_back(trigger), sOk; }
    result_t DecrementTrigger(VpnFeedbackTrigger) override { return sOk; }
    result_t MarkFeedbackCanceled(VpnFeedbackTrigger) override { return sOk; }
    result_t MarkFeedbackCompleted(VpnFeedbackTrigger) override { return sOk; }

    result_t SetLocationSettings(const LocationSettings&) override { return sOk; }
    result_t GetLocationSettings(LocationSettings& out) override { return out = {"us", "nl", "Games"}, sOk; }

    result_t PublishBalloon(std::uint32_t id, const tuva::any_struct_t&, std::string_view,
                            std::uint32_t) override {
        return balloons.push_back(id), balloonResult;
    }
    result_t RevokeByTag(std::string_view) override { return tuva::eUnspecifiedError; }

    result_t Resolve(const RequestQueueKey&, tuva::any_struct_t&) override { return tuva::eNotImplemented; }
    result_t ResolveAsync(const RequestQueueKey&, tuva::any_struct_t& payload,
                          IActionRequestCallback* callback, InterfacePtr<IActionRequest>& request) override {
        if (Failed(askResult)) return askResult;
        const auto question = questions.emplace_back(tuva::Make<Question>());
        question->payload = &payload;
        question->callback = InterfacePtr(callback);
        return request = question, sOk;
    }

    result_t IsInstallationCompleted(bool&) override { return sOk; }
    result_t IsServiceRunning() override { return suiteRuns ? sOk : tuva::sFalse; }
    result_t GetInfo(BaseProductInfo&) override { return sOk; }
    result_t StartProduct() override { return sOk; }
    result_t ForceReinit() override { return sOk; }

    bool IsMet() override { return preconditionMet; }
    result_t Reserved1() override { return tuva::eNotImplemented; }
    result_t Show() override { return ++prompts, sOk; }

    tuva::vector_t<WirelessNetworkInfo> networks;
    VpnReadinessState readiness = VpnReadinessState::Ready;
    ConnectionState state = ConnectionState::Disconnected;
    bool suiteRuns = false, preconditionMet = false;
    result_t readinessResult = sOk, connectResult = sOk, balloonResult = sOk, askResult = sOk;

    std::vector<ConnectionSettings> requests;
    std::vector<VpnFeedbackTrigger> hits;
    Ids balloons;
    std::vector<InterfacePtr<Question>> questions;
    int prompts = 0;
};

struct WiFiProtectionTest : ProductSettingsTest {
    WiFiProtectionTest() {
        PutAll<IWirelessInfo, IVpnReadinessStateProvider, IVpnConnectionController, IVpnFeedbackController,
               IDashboardLocationSettingsManager, IUserActivityBalloons, IModernAlertsSink,
               ICompatibleBaseProductController>();
        PutEvents<IWirelessInfoEvents>();
        PutEvents<IVpnConnectionEvents>();
        PutEvents<IVpnReadinessStateProviderEvents>();
        PutEvents<IHuxVespFacadeConnectionEvents>();
        Register(kWiFiNetworkSettingsManager);
    }
    ~WiFiProtectionTest() override {
        Settle();
        others->questions.clear();
    }

    template <class... I>
    void PutAll() {
        (Put<I>(others), ...);
    }
    void Choose(Action action) {
        Change([&](auto& settings) {
            settings.dozadIdorederiz = {
                .enabled = true, .newNetworkRule = {.action = action}, .auxNetworks = {0, 1, 2, 3, 4}};
        });
    }
    void Start(Action action) {
        Register(kWiFiProtectionController);
        Register(kWiFiProtectionState);
        Choose(action);
        Create(kWiFiProtectionController);
        Tell(&IStartupEvent::OnStartup, true);
    }
    void Tell(auto event, const auto&... arguments) {
        Fire(event, arguments...);
        Settle();
    }
    void Join(const WirelessNetworkInfo& network) { Tell(&IWirelessInfoEvents::OnNetworkConnected, network); }
    void SetReadiness(VpnReadinessState state) {
        others->readiness = state;
        Tell(&IVpnReadinessStateProviderEvents::OnReadinessStateChanged, state);
    }
    void Connected(Scenario scenario) {
        Tell(&IVpnConnectionEvents::OnConnectionStateChanged, ConnectionState::Connecting,
             ConnectionInfo{.state = ConnectionState::Connected, .scenario = scenario});
    }
    void Answer(std::uint32_t choice, bool remember, result_t result = sOk) {
        Question& question = *others->questions.back();
        question.decision().userChoice = choice;
        question.decision().remember = remember;
        std::ignore = question.callback->OnRequestCompleted(result, *question.payload);
        Settle();
    }
    void ChangeWiFi(const std::function<void(DozadIdorederizSettings&)>& change) {
        Change([&](auto& settings) { change(settings.dozadIdorederiz); });
        Settle();
    }
    auto Known() { return Settings().dozadIdorederiz.knownNetworks; }

    const InterfacePtr<Neighbours> others = tuva::Make<Neighbours>();
};

// --- Settings

TEST_F(WiFiProtectionTest, ChoosesTheActionForEachKindOfNetwork) {
    using enum InsecureReason;
    const struct {
        WirelessNetworkInfo network;
        Action action;
        std::optional<InsecureReason> reason;
    } cases[] = {
        {Secure(u"New"), Action::Nothing},
        {Insecure(u"New", {}), Action::NotifyOnly},
        {Insecure(u"New", {Flaw::PublicNetwork}), Action::Nothing},
        {Insecure(u"New", {Flaw::PublicNetwork, Flaw::WeakEncryption, Flaw::PopularSSID}), Action::Ask,
         WeakEncryption},
        {Insecure(u"New", {Flaw::WeakPassword}), Action::Ask, NoPassword},
        {Insecure(u"Undecided"), Action::Ask, NoPassword},
        {Insecure(u"Ignored"), Action::Nothing},
        {Insecure(u"ignored"), Action::Ask, NoPassword},
        {Secure(u"Started"), Action::Connect},
        {Secure(u"Asked"), Action::Ask, PublicNetwork},
        {Insecure(u"Asked", {Flaw::PopularSSID, Flaw::WeakPassword}), Action::Ask, PopularSSID},
    };
    Choose(Action::Ask);
    ChangeWiFi([](auto& wifi) {
        wifi.auxNetworks = {0, 2, 3};
        wifi.knownNetworks = {{u"Undecided"},
                              {u"Ignored", 0, {.action = Action::Nothing}},
                              {u"Started", 0, {.location = "de", .action = Action::Connect}},
                              {u"Asked", 0, {.action = Action::Ask}}};
    });
    int number = 0;
    const auto provider = Get<IWiFiNetworkActionProvider>();
    for (const auto& [network, expected, reason] : cases) {
        SCOPED_TRACE(++number);
        NetworkAction action;
        EXPECT_EQ(provider->GetInsecureNetworkAction(network, action), sOk);
        EXPECT_EQ(action.rule.action, expected);
        EXPECT_EQ(action.reason, reason);
        EXPECT_EQ(action.rule.location, action.IsProvided() ? "us" : "");
    }

    NetworkAction action;
    ChangeWiFi([](auto& wifi) { wifi.enabled = false; });
    EXPECT_EQ(provider->GetInsecureNetworkAction(Secure(u"Started"), action), sOk);
    EXPECT_FALSE(action.IsProvided());
}

TEST_F(WiFiProtectionTest, KeepsSettingsThatTheUserChangesAtTheSameTime) {
    const auto manager = Get<IWiFiNetworkSettingsManager>();
    std::jthread user([&] {
        for (int i = 0; i < 10; ++i) Change([](auto& settings) { ++settings.reserved3; });
    });
    for (const char16_t* ssid : {u"A", u"a", u"B", u"A", u"C"})
        EXPECT_EQ(manager->AddNetwork(Secure(ssid)), sOk);
    EXPECT_EQ(manager->UpdateNetwork(u"Unknown", {}), sOk);
    user.join();
    EXPECT_EQ(Settings().reserved3, 13);
    EXPECT_EQ(Known().size(), 4);
}

TEST_F(WiFiProtectionTest, StoresNetworksWhileProtectionIsOff) {
    Start(Action::Connect);
    ChangeWiFi([](auto& wifi) { wifi.enabled = false; });
    Join(Insecure(u"Cafe"));
    Advance(1h);
    Join(Insecure(u"Cafe"));
    ASSERT_EQ(Known().size(), 1);
    EXPECT_EQ(Known()[0].lastConnectionTime, tuva::DateTime::Now().ticks());
    EXPECT_THAT(others->requests, IsEmpty());

    ChangeWiFi([](auto& wifi) { wifi.enabled = true; });
    ASSERT_EQ(others->requests.size(), 1);
    const ConnectionSettings& request = others->requests[0];
    EXPECT_EQ(std::tie(request.location, request.proxyLocation, request.profile),
              std::tuple("us", "nl", "Games"));
    EXPECT_EQ(request.scenario, Scenario::AutostartOnInsecureWiFiNetwork);
    EXPECT_THAT(others->hits, ElementsAre(VpnFeedbackTrigger::WifiDozadIdorederizEnabled));
}

// --- Questions

TEST_F(WiFiProtectionTest, StartsTheVpnWithTheScenarioOfTheReason) {
    const std::pair<Flaw, std::uint32_t> cases[] = {{Flaw::NoPassword, 9},
                                                    {Flaw::PublicNetwork, 10},
                                                    {Flaw::PopularSSID, 6},
                                                    {Flaw::WeakEncryption, 7},
                                                    {Flaw::WPSAvailable, 8}};
    Start(Action::Ask);
    Join(Secure(u"Cafe"));
    for (const auto& [flaw, scenario] : cases) {
        Tell(&IWirelessInfoEvents::OnNetworkReputationChanged, Insecure(u"Cafe", {flaw}));
        Answer(0, false);
        ASSERT_THAT(others->requests, testing::SizeIs(others->questions.size()));
        EXPECT_EQ(others->requests.back().scenario, Scenario{scenario});
    }
    EXPECT_EQ(Known()[0].action.action, Action::NotifyOnly);
}

TEST_F(WiFiProtectionTest, AppliesAnswersOnlyToTheirNetwork) {
    Start(Action::Ask);
    Join(Secure(u"Home"));
    Join(Insecure(u"Cafe"));
    for (const result_t result : {tuva::sFalse, tuva::eOperationCancelled}) Answer(0, true, result);
    Answer(1, false);
    EXPECT_EQ(Known()[1].action.action, Action::NotifyOnly);

    others->questions[0]->decision().ssid = u"Home";
    Answer(7, true);
    EXPECT_EQ(Known()[0].action.action, Action::NotifyOnly);
    EXPECT_EQ(Known()[1].action.action, Action::Nothing);
    EXPECT_THAT(others->requests, IsEmpty());
}

TEST_F(WiFiProtectionTest, RevokesQuestionsThatNoLongerApply) {
    const WirelessNetworkInfo cafe = Insecure(u"Cafe");
    const std::function<void()> causes[] = {
        [&] { Tell(&IWirelessInfoEvents::OnNetworkDisconnected, cafe); },
        [&] { Tell(&IWirelessInfoEvents::OnNetworkReputationChanged, cafe); },
        [&] { Connected(Scenario::ExplicitClientRequest); },
        [&] { ChangeWiFi([](auto& wifi) { wifi.knownNetworks.clear(); }); },
        [&] { ChangeWiFi([](auto& wifi) { wifi.enabled = false; }); },
    };
    Start(Action::Ask);
    for (const auto& cause : causes) {
        Tell(&IWirelessInfoEvents::OnNetworkDisconnected, cafe);
        Join(cafe);
        const auto question = others->questions.back();
        EXPECT_FALSE(question->revoked);
        cause();
        EXPECT_TRUE(question->revoked) << &cause - causes;
    }
    EXPECT_THAT(others->balloons, IsEmpty());
}

TEST_F(WiFiProtectionTest, KeepsBothQuestionsWhenTwoNetworksConnect) {
    others->networks = {Insecure(u"Bar"), Insecure(u"Cafe")};
    Start(Action::Ask);
    Tell(&IWirelessInfoEvents::OnProviderInitialized);
    Join(Insecure(u"Cafe"));
    ASSERT_EQ(others->questions.size(), 2);
    EXPECT_FALSE(others->questions[0]->revoked || others->questions[1]->revoked);
}

// --- VPN

TEST_F(WiFiProtectionTest, UsesTheLatestRatingWhenTheVpnBecomesReady) {
    Start(Action::Connect);
    SetReadiness(VpnReadinessState::CheckInProgress);
    Join(Secure(u"Hotel"));
    Tell(&IWirelessInfoEvents::OnNetworkReputationChanged, Insecure(u"Hotel"));
    using enum VpnReadinessState;
    for (const auto state : {NetworkError, InfraError, CheckInProgress, InfraError}) SetReadiness(state);
    EXPECT_EQ(others->balloons, Ids{0x300CC});
    EXPECT_THAT(others->requests, IsEmpty());
    SetReadiness(Ready);
    SetReadiness(Ready);
    EXPECT_EQ(others->requests.size(), 1);
}

TEST_F(WiFiProtectionTest, IgnoresNetworksWhileTheVpnIsOn) {
    Start(Action::Connect);
    others->state = ConnectionState::Connecting;
    Join(Insecure(u"Cafe"));
    others->state = ConnectionState::Disconnected;
    SetReadiness(VpnReadinessState::Ready);
    EXPECT_THAT(others->requests, IsEmpty());
}

TEST_F(WiFiProtectionTest, AnnouncesAutomaticConnectionsUnlessDisabled) {
    Start(Action::Connect);
    Join(Secure(u"Home"));
    Join(Insecure(u"Cafe"));
    Connected(Scenario::AutostartOnInsecureWiFiNetwork);
    ChangeWiFi([](auto& wifi) { wifi.newNetworkRule.notify = false; });
    Connected(Scenario::AutostartOnInsecureWiFiNetwork);
    EXPECT_EQ(others->balloons, Ids{0x400C9});
}

TEST_F(WiFiProtectionTest, PromptsInsteadOfConnectingUntilThePreconditionIsMet) {
    PutAll<IConnectionPrecondition, IConnectionPreconditionPrompt>();
    Start(Action::Connect);
    Join(Insecure(u"Cafe"));
    others->preconditionMet = true;
    Join(Insecure(u"Bar"));
    EXPECT_EQ(others->prompts, 1);
    EXPECT_EQ(others->requests.size(), 1);
}

TEST_F(WiFiProtectionTest, ContinuesWhenSingleServicesFail) {
    Start(Action::Connect);
    others->readinessResult = others->balloonResult = tuva::eUnspecifiedError;
    others->connectResult = tuva::sFalse;
    Join(Insecure(u"Bar", {}));
    Join(Insecure(u"Cafe"));
    EXPECT_THAT(others->requests, IsEmpty());
    others->readinessResult = sOk;
    for (int i = 0; i < 2; ++i) {
        SetReadiness(VpnReadinessState::Ready);
        EXPECT_EQ(others->requests.size(), 1);
    }
    EXPECT_THAT(Traces(), HasSubstr(".ForbidReconnect() )),(((tuva::sOk) == _result)) failed"));

    ChangeWiFi([](auto& wifi) { wifi.newNetworkRule.action = Action::Ask; });
    others->askResult = tuva::eNotReady;
    Join(Insecure(u"Hotel"));
    EXPECT_THAT(Traces(), HasSubstr("Async request can't be charged: rc = 0x80000063"));

    others->askResult = sOk;
    Join(Insecure(u"Airport"));
    LoseSettings();
    Answer(0, true);
    EXPECT_EQ(others->requests.size(), 2);
    others->balloons.clear();
    Join(Insecure(u"Station"));
    EXPECT_EQ(others->balloons, Ids{0x30065});
}

// --- Partner suite

TEST_F(WiFiProtectionTest, WaitsThirtySecondsForThePartnerSuite) {
    others->suiteRuns = true;
    Start(Action::Connect);
    Advance(29s);
    Join(Insecure(u"Cafe"));  // also changes the settings
    EXPECT_THAT(others->requests, IsEmpty());
    Advance(1s);
    EXPECT_EQ(others->requests.size(), 1);
}

TEST_F(WiFiProtectionTest, StopsWaitingForTheSuiteWhenTheSettingChanges) {
    others->suiteRuns = true;
    Start(Action::Connect);
    Join(Insecure(u"Cafe"));
    for (const bool on : {false, true}) ChangeWiFi([on](auto& wifi) { wifi.enabled = on; });
    EXPECT_EQ(others->requests.size(), 1);
}

TEST_F(WiFiProtectionTest, StartsWithTheNextEventWhenTheTimerFails) {
    struct BrokenTimer final : tuva::Implements<tuva::ITimer> {
        result_t Set(tuva::IRunnable*, std::uint32_t) override { return tuva::eOutOfMemory; }
        result_t SetRepeated(tuva::IRunnable*, std::uint32_t) override { return tuva::eOutOfMemory; }
        result_t Cancel(tuva::IRunnable*) override { return tuva::eNotFound; }
        result_t CancelAndWait(tuva::IRunnable*) override { return tuva::eNotFound; }
    };
    Put<tuva::ITimer>(tuva::Make<BrokenTimer>());
    others->suiteRuns = true;
    Start(Action::Connect);
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("Start protection")));
    Join(Insecure(u"Cafe"));  // changes the settings
    EXPECT_EQ(others->requests.size(), 1);
}

TEST_F(WiFiProtectionTest, RespectsThePartnerSuitesVetoWhileItIsConnected) {
    struct Listener final : tuva::Implements<IWiFiProtectionStateEvents> {
        result_t OnProtectionStateChanged(const WiFiProtectionStateInfo& info) override {
            return heard.push_back(std::string(GetName(info.state)).append(" ").append(GetName(info.reason))),
                   sOk;
        }
        std::vector<std::string> heard;
    };
    others->suiteRuns = true;
    Start(Action::Connect);
    const auto listener = tuva::Make<Listener>();
    Subscribe<IWiFiProtectionStateEvents>(listener.get());
    const auto forbid = [&] {
        EXPECT_EQ(Get<IWiFiProtectionState>()->SetAllowableStateByOtherProduct(ProtectionState::Disable),
                  sOk);
    };
    forbid();
    Join(Insecure(u"Cafe"));
    Advance(1min);
    for (const bool on : {false, true}) ChangeWiFi([on](auto& wifi) { wifi.enabled = on; });
    EXPECT_THAT(others->requests, IsEmpty());
    Tell(&IHuxVespFacadeConnectionEvents::OnFacadeDisconnected);
    EXPECT_EQ(others->requests.size(), 1);
    EXPECT_THAT(listener->heard, ElementsAre("Disable by other product", "Disable by settings",
                                             "Disable by other product", "Enable by settings"));

    forbid();
    Join(Insecure(u"Bar"));
    stopping = true;
    Tell(&IHuxVespFacadeConnectionEvents::OnFacadeDisconnected);
    EXPECT_EQ(others->requests.size(), 1);
}

TEST_F(WiFiProtectionTest, RetriesAFailedStartAtTheNextEvent) {
    struct Controller final : tuva::Implements<IWiFiProtectionController> {
        result_t StartProtection() override { return ++starts == 1 ? tuva::eUnspecifiedError : sOk; }
        result_t StopProtection() override { return sOk; }
        int starts = 0;
    };
    const auto controller = tuva::Make<Controller>();
    Put<IWiFiProtectionController>(controller);
    Register(kWiFiProtectionState);
    Tell(&IStartupEvent::OnStartup, true);
    for (const Action action : {Action::Ask, Action::Connect, Action::Nothing}) Choose(action);
    EXPECT_EQ(controller->starts, 2);
}

}  // namespace
}  // namespace bl::wifi
