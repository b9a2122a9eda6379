#include <future>

#include "bl/partner/other_product_connected.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/readiness.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/window_navigator.h"
#include "bl/wifi/protection_state.h"
#include "published_objects.h"
#include "testing/logic_test.h"

namespace vesp {
namespace {

using namespace bl::wifi;
using namespace std::chrono_literals;
using enum ConnectionState;
using testing::ElementsAre;
using testing::FieldsAre;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;

struct Product final
    : tuva::Implements<IVpnConnectionController, ILocationsProvider, IVpnReadinessStateProvider,
                       IWiFiProtectionState, IUiWindowNavigator, IOtherProductConnectedNotification> {
    result_t ConnectAsync(const ConnectionSettings& settings) override {
        return requests.push_back(settings), answer;
    }
    result_t Disconnect(const DisconnectSettings& settings) override {
        return disconnects.push_back(settings), answer;
    }
    result_t GetConnectionInfo(ConnectionInfo& out) override {
        std::scoped_lock lock(mutex);
        return out = info, sOk;
    }
    result_t GetEndOfLifeText(tuva::string8_t&) override { return tuva::eNotImplemented; }

    result_t GetLocations(Locations& out) override { return out = locations, out.empty() ? sFalse : sOk; }
    result_t GetProfileLocations(const tuva::string8_t&, Locations&) override {
        return tuva::eNotImplemented;
    }
    result_t GetProxyLocations(Locations&) override { return tuva::eNotImplemented; }
    result_t GetUltraReliableLocations(Locations&) override { return tuva::eNotImplemented; }

    result_t GetState(VpnReadinessState& state) override { return state = readiness, answer; }
    result_t Refresh() override { return readiness = VpnReadinessState::Ready, answer; }

    result_t SetAllowableStateByOtherProduct(ProtectionState state) override {
        return wifi.state = state, answer;
    }
    result_t GetProtectionState(WiFiProtectionStateInfo& out) override { return out = wifi, answer; }

    result_t NavigateTo(UiWindow window) override {
        return windows.push_back(static_cast<int>(window)), answer;
    }
    result_t OnTolkConnected() override { return ++signIns, answer; }

    result_t answer = sOk;
    std::vector<ConnectionSettings> requests;
    std::vector<DisconnectSettings> disconnects;
    Locations locations{
        {"us_Miami", true}, {"de", true}, {"fr_Lyon", false}, {"fr_Paris", true}, {"us_Reno", true}};
    VpnReadinessState readiness = VpnReadinessState::CheckInProgress;
    WiFiProtectionStateInfo wifi;
    std::vector<int> windows;
    int signIns = 0;
    std::mutex mutex;
    ConnectionInfo info;
};

struct SuiteSink final : tuva::Implements<IVpnStateEvents, IWiFiProtectionEvents> {
    result_t OnVpnConnected(const VpnState& state) override {
        return Hear("on:" + std::string(state.region));
    }
    result_t OnVpnDisconnected() override { return Hear("off"); }
    result_t OnProtectionStateChanged(const WiFiProtectionStatus& status) override {
        return Hear("wifi:" + std::to_string(status.state) + std::to_string(status.reason));
    }
    result_t Hear(const std::string& what) { return heard.push_back(what), held.reset(), sOk; }

    std::vector<std::string> heard;
    InterfacePtr<IVpnControl> held;  // released at the first event
};

struct VespFacadeTest : LogicTest {
    VespFacadeTest() {
        Put<IVpnConnectionController>(product);
        Put<ILocationsProvider>(product);
        Put<IVpnReadinessStateProvider>(product);
        Put<IWiFiProtectionState>(product);
        Put<IUiWindowNavigator>(product);
        PutEvents<IVpnConnectionEvents>();
        PutEvents<IWiFiProtectionStateEvents>();
        tuva::Check(facade->GetController(vpn.Put()));
        wifi = vpn.As<IWiFiProtectionControl>();
    }

    void Become(ConnectionInfo info) {
        {
            std::scoped_lock lock(product->mutex);
            product->info = info;
        }
        Fire(&IVpnConnectionEvents::OnConnectionStateChanged, Connecting, info);
    }
    void Listen() {
        InterfacePtr<IVpnStateSubscription> states;
        InterfacePtr<IWiFiProtectionSubscription> protection;
        tuva::Check(vpn->GetVpnChangeStateSubscriptionInterface(states.Put()));
        tuva::Check(wifi->GetWiFiProtectionStateSubscription(protection.Put()));
        tuva::Check(states->Subscribe(sink.get()));
        tuva::Check(protection->Subscribe(sink.get()));
    }
    // Returns once the call is waiting.
    std::future<result_t> ConnectAndWait() {
        auto result =
            std::async(std::launch::async, [this] { return vpn->ConnectVpn("us", true, true, 19); });
        machine.clock().AwaitSleepers(1);
        return result;
    }

    const InterfacePtr<Product> product = tuva::Make<Product>();
    const InterfacePtr<SuiteSink> sink = tuva::Make<SuiteSink>();
    const std::shared_ptr<SuiteLink> link = std::make_shared<SuiteLink>(*context);
    const InterfacePtr<IVespFacade> facade = MakeVespFacade(link, nullptr);
    InterfacePtr<IVpnControl> vpn;
    InterfacePtr<IWiFiProtectionControl> wifi;
};

TEST_F(VespFacadeTest, OffersOnlyRegionsWhoseLocationsAllHaveTheInfraFlag) {
    InterfacePtr<IVpnCapability> capability;
    ASSERT_EQ(facade->GetCapabilityInfo(capability.Put()), sOk);
    tuva::vector_t<tuva::string8_t> regions{"before"};
    EXPECT_EQ(capability->GetAvailableRegions(regions), sOk);
    EXPECT_THAT(regions, ElementsAre("before", "de", "us"));
    for (const char* region : {"fr", "US", "us_Reno"})
        EXPECT_EQ(vpn->ConnectVpn(region, false, false, 19), tuva::Result(0xA0010001)) << region;

    EXPECT_EQ(vpn->ConnectVpn("de", true, false, 13), sOk);
    product->locations.clear();
    EXPECT_TRUE(Failed(capability->GetAvailableRegions(regions)));
    EXPECT_EQ(vpn->ConnectVpn("de", false, false, 19), eRegionIsNotAvailable);
    product->answer = sFalse;
    EXPECT_EQ(vpn->ConnectVpn("", false, false, 19), sFalse);
    const auto request = [](const char* location, std::uint32_t scenario, ReconnectCondition reconnect) {
        return FieldsAre(location, std::nullopt, std::nullopt, ConnectionScenario{scenario},
                         ConnectCondition::Default, reconnect);
    };
    EXPECT_THAT(product->requests, ElementsAre(request("de", 13, ReconnectCondition::LocationDiffer),
                                               request("", 19, ReconnectCondition::None)));

    EXPECT_TRUE(capability.As<AlsoKnownAs<0x7CEC533A>>() && vpn.As<AlsoKnownAs<0x4A355A48>>() &&
                facade.As<AlsoKnownAs<0x8A2BCC3C>>());
}

TEST_F(VespFacadeTest, ReturnsAtOnceForRefusedOrPostponedConnections) {
    const struct {
        result_t answer;
        ConnectionInfo now;
        result_t expected;
        bool finishes;
    } cases[] = {
        {sFalse, {.state = Connected, .location = "us"}, sFalse, false},
        {tuva::eAccessDenied, {}, tuva::eAccessDenied, false},
        {sOk, {.state = Reconnecting, .location = "de"}, sFalse, true},
        {sFalse, {.state = Connected, .location = "de"}, sFalse, true},
    };
    for (const auto& test : cases) {
        product->answer = test.answer;
        Become(test.now);
        EXPECT_EQ(vpn->ConnectVpn("us", false, true, 19), test.expected);
        EXPECT_EQ(Traces().find("Synchronous connection finished") != std::string::npos, test.finishes);
    }
}

TEST_F(VespFacadeTest, WaitsForTheResultOfASynchronousConnection) {
    using Reason = ConnectionStateReason;
    const struct {
        ConnectionState before;
        ConnectionInfo outcome;
        result_t expected;
    } cases[] = {
        {Connecting, {.state = Connected}, sOk},
        {Connected, {.state = Connected}, sOk},
        {TrafficLeakPrevention, {.state = Connected}, sOk},
        {Disconnected, {.stateReason = Reason::NetworkError}, tuva::eUnspecifiedError},
        {Connected,
         {.state = TrafficLeakPrevention, .stateReason = Reason::ServiceError},
         tuva::eUnspecifiedError},
        {Disconnected, {.stateReason = Reason::RegionIsNotSupported}, eRegionIsNotAvailable},
        {Connecting, {.scenario = ConnectionScenario::ExplicitClientRequest}, tuva::eUnspecifiedError},
    };
    for (const auto& test : cases) {
        Become({.state = test.before, .location = "us"});
        auto result = ConnectAndWait();
        Become({.state = Disconnected});  // an intermediate state
        machine.clock().Advance(119s);
        machine.clock().AwaitSleepers(1);
        Become(test.outcome);
        EXPECT_EQ(result.get(), test.expected) << &test - cases;
    }

    auto late = ConnectAndWait();
    machine.clock().Advance(120s);
    EXPECT_EQ(late.get(), tuva::eOperationTimeout);
    auto cut = ConnectAndWait();
    link->Cut();
    EXPECT_EQ(cut.get(), tuva::eUnspecifiedError);
}

TEST_F(VespFacadeTest, DisconnectsOnlySynchronously) {
    EXPECT_EQ(vpn.As<IVpnDisconnect>()->Disconnect(false), tuva::eNotImplemented);
    product->answer = tuva::eLocked;
    EXPECT_EQ(vpn.As<IVpnDisconnect>()->Disconnect(true), tuva::eLocked);
    EXPECT_THAT(product->disconnects,
                ElementsAre(FieldsAre(ConnectionScenario::ClientRequest, std::nullopt, false)));
}

TEST_F(VespFacadeTest, ConvertsStatesForTheSuite) {
    Listen();
    std::vector<int> states;
    for (const ConnectionState state :
         {Connecting, Reconnecting, Connected, TrafficLeakPrevention, Disconnected}) {
        Become({.state = state, .location = "us_Reno"});
        VpnState told;
        EXPECT_EQ(vpn->GetVpnState(told), sOk);
        states.push_back(static_cast<int>(told.state));
    }
    EXPECT_THAT(states, ElementsAre(0, 1, 2, 3, 3));
    for (const std::uint32_t value : {0, 1, 5})
        Fire(&IWiFiProtectionStateEvents::OnProtectionStateChanged,
             WiFiProtectionStateInfo{ProtectionState{value}, ProtectionStateReason{value}});
    EXPECT_THAT(sink->heard, ElementsAre("on:us", "off", "wifi:00", "wifi:11", "wifi:10"));
}

TEST_F(VespFacadeTest, LetsTheSuiteReleaseObjectsDuringAnEvent) {
    Listen();
    wifi.reset();
    sink->held = std::move(vpn);
    Become({.state = Disconnected});
    Become({.state = Disconnected});
    EXPECT_THAT(sink->heard, ElementsAre("off"));
}

TEST_F(VespFacadeTest, ForwardsRequestsToTheLogics) {
    bool ready = true;
    EXPECT_EQ(vpn->GetVpnReadiness(&ready), sOk);
    EXPECT_FALSE(ready);
    EXPECT_EQ(vpn->RefreshVpnReadiness(), sOk);
    EXPECT_EQ(vpn->GetVpnReadiness(&ready), sOk);
    EXPECT_TRUE(ready);

    for (const std::uint32_t state : {0, 5}) {
        WiFiProtectionStatus status;
        EXPECT_EQ(wifi->SetAllowableStateByOtherProduct(&state), sOk);
        EXPECT_EQ(product->wifi.state, state ? ProtectionState::Disable : ProtectionState::Enable);
        EXPECT_EQ(wifi->GetProtectionState(status), sOk);
        EXPECT_EQ(status.state, state ? 1 : 0);
    }

    InterfacePtr<IVespUiControl> ui;
    ASSERT_EQ(facade->GetUiControl(ui.Put()), sOk);
    for (const std::uint32_t control : {1, 2, 7}) EXPECT_EQ(ui->Navigate(control), sOk);
    EXPECT_THAT(product->windows, ElementsAre(2, 9, 1));

    EXPECT_TRUE(Failed(facade->OnEvent(SuiteEvent::TolkConnected)));
    Put<IOtherProductConnectedNotification>(product);
    product->answer = tuva::eLocked;
    EXPECT_EQ(facade->OnEvent(SuiteEvent::TolkConnected), tuva::eLocked);
    EXPECT_EQ(facade->OnEvent(SuiteEvent{1}), sOk);
    EXPECT_EQ(product->signIns, 1);
}

TEST_F(VespFacadeTest, RejectsNullPointersAndWrongPayloads) {
    const tuva::any_struct_t dnd{DndModeSettings()}, activity{UserImportantActivityInfo()};
    for (const result_t result : {
             facade->GetController(nullptr),
             facade->GetCapabilityInfo(nullptr),
             facade->GetUiControl(nullptr),
             facade->OnCompoundEvent(SuiteEvent::DndModeSettings, {}),
             facade->OnCompoundEvent(SuiteEvent::DndModeSettings, {nullptr, dnd.descriptor()}),
             facade->OnCompoundEvent(SuiteEvent::DndModeSettings, activity.view()),
             facade->OnCompoundEvent(SuiteEvent::UserImportantActivity, dnd.view()),
             vpn->GetVpnReadiness(nullptr),
             vpn->GetVpnChangeStateSubscriptionInterface(nullptr),
             vpn.As<IVpnStateSubscription>()->Subscribe(nullptr),
             wifi->SetAllowableStateByOtherProduct(nullptr),
             wifi->GetWiFiProtectionStateSubscription(nullptr),
         })
        EXPECT_EQ(result, tuva::eInvalidArgument);
    EXPECT_EQ(facade->OnCompoundEvent(SuiteEvent{9}, dnd.view()), sOk);
    EXPECT_EQ(facade->OnDisconnecting(), sOk);  // without a control
}

TEST_F(VespFacadeTest, CreatesNoControllerWhenALogicIsMissing) {
    const auto bare = tuva::Make<tuva::testing::Locator>();
    bare->Add<tuva::ITracer>(tracer);
    bare->Add<IVpnConnectionController>(product);
    product_platform::LogicContext other = *context;
    other.locator = bare;
    EXPECT_EQ(MakeVespFacade(std::make_shared<SuiteLink>(other), nullptr)->GetController(vpn.Put()),
              tuva::eNotFound);
    EXPECT_EQ(vpn, nullptr);
    EXPECT_THAT(Traces(), testing::HasSubstr("Exception during object construction: "));
}

TEST_F(VespFacadeTest, RejectsCallsDuringTheStopAndAfterDisconnecting) {
    Listen();
    InterfacePtr<IVespUiControl> ui, another;
    tuva::Check(facade->GetUiControl(ui.Put()));
    const std::uint32_t allowed = 0;
    for (const bool stops : {true, false}) {
        if (!(stopping = stops)) link->Cut();
        for (const result_t result : {
                 facade->GetUiControl(another.Put()),
                 facade->OnEvent(SuiteEvent::TolkConnected),
                 facade->OnCompoundEvent(SuiteEvent::DndModeSettings,
                                         tuva::any_struct_t(DndModeSettings()).view()),
                 facade->OnDisconnecting(),
                 ui->Navigate(1),
                 vpn->ConnectVpn("", true, false, 19),
                 vpn->RefreshVpnReadiness(),
                 vpn.As<IVpnDisconnect>()->Disconnect(true),
                 wifi->SetAllowableStateByOtherProduct(&allowed),
             })
            EXPECT_EQ(result, tuva::eNotReady);
        Become({.state = Disconnected});
        Fire(&IWiFiProtectionStateEvents::OnProtectionStateChanged, WiFiProtectionStateInfo());
    }
    EXPECT_TRUE(sink->heard.empty() && product->requests.empty() && product->windows.empty());
}

}  // namespace
}  // namespace vesp
