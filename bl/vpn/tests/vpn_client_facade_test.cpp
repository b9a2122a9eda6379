#include "vpn_client_facade.h"

#include "testing/logic_test.h"

namespace bl::vpn {

extern const LogicRegistryRecord kInfraRequestErrorPublisher, kVpnClientFacade;

namespace {

using namespace vpn_client_facade;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using State = vesp::ConnectionState;
using Lines = std::vector<std::string>;

// Records the facade's calls to the host, in order. Calls that begin with `failing` fail.
struct Calls {
    result_t Add(const std::string& call) {
        made.push_back(call);
        return !failing.empty() && call.starts_with(failing) ? tuva::eNotReady : sOk;
    }
    Lines Take() { return std::exchange(made, {}); }

    Lines made;
    std::string failing;
    State state = State::Disconnected;
};

struct Connection final : tuva::Implements<tuva::IVpnServiceConnection, tuva::IVpnServiceSplitTunneling> {
    explicit Connection(std::shared_ptr<Calls> calls) : calls(std::move(calls)) {}
    ~Connection() override { std::ignore = calls->Add("release"); }

    result_t Connect() override { return calls->Add("connect"); }
    result_t GetConnectionInfo(ConnectionInfo& info) override {
        return info.state = calls->state, calls->Add("info");
    }
    result_t Disconnect(vesp::ConnectionStateReason reason) override {
        return calls->Add("disconnect " + std::string(GetName(reason)));
    }
    result_t BlockInternetTraffic() override { return calls->Add("block"); }
    result_t ApplySettingsUpdate(const ConnectionSettingsUpdate& to) override {
        return calls->Add(std::string("update " + to.outLocationRegion + to.outLocationId +
                                      to.proxyLocationRegion + to.proxyLocationId + to.userDnsUrl));
    }
    result_t PrepareToConnect() override { return calls->Add("prepare"); }
    result_t SetSplitTunnelingSettings(const SplitTunnelingSettings& settings) override {
        return calls->Add(settings == SplitTunnelingSettings() ? "split none" : "split");
    }

    const std::shared_ptr<Calls> calls;
};

struct Client final : tuva::Implements<tuva::IVpnServiceClient> {
    result_t CreateConnection(const ConnectionSettings&, tuva::IVpnServiceConnectionEvents*,
                              InterfacePtr<tuva::IVpnServiceConnection>& connection) override {
        const result_t result = calls->Add("create");
        if (Succeeded(result)) connection = tuva::Make<Connection>(calls);
        return result;
    }
    result_t PrepareProtocol(vesp::VpnProtocol protocol) override {
        return calls->Add("protocol " + std::string(GetName(protocol)));
    }
    result_t SetPreferredVpnProvider(VpnProvider provider) override {
        return calls->Add("provider " + std::to_string(static_cast<int>(provider)));
    }
    result_t RequestProfileRegions(const tuva::string8_t&, tuva::IRegionsResultSink*, Request&) override {
        return Unasked();
    }
    result_t RequestAvailableProfiles(tuva::IProfilesResultSink*, Request&) override { return Unasked(); }
    result_t RequestFeatures(tuva::IFeaturesResultSink*, Request&) override { return Unasked(); }
    result_t RequestProblems(const KnownProblemsParams&, tuva::IKnownProblemsResultSink*, Request&) override {
        return Unasked();
    }
    result_t RequestProviderSettings(const ProviderSettingsParams&, tuva::IProviderSettingsResultSink*,
                                     Request&) override {
        return Unasked();
    }
    result_t Unasked() { return calls->Add("request"); }

    const std::shared_ptr<Calls> calls = std::make_shared<Calls>();
};

struct VpnClientFacadeTest : vesp::LogicTest {
    VpnClientFacadeTest() {
        PutEvents<IInternetStateEvents>();
        PutEvents<licensing::agreements::IAcceptanceFactChangedEvent>();
        Put<tuva::IVpnServiceClient>(client);
        Register(kInfraRequestErrorPublisher);
        Register(kVpnClientFacade);
    }
    InterfacePtr<IVpnConnectionController> Controller() { return Get<IVpnConnectionController>(); }
    InterfacePtr<IFacadeConfigurator> Configurator() { return Get<IFacadeConfigurator>(); }

    const InterfacePtr<Client> client = tuva::Make<Client>();
    Calls& calls = *client->calls;
    const ConnectionSettings settings{.outLocationRegion = "a",
                                      .outLocationId = "b",
                                      .proxyLocationRegion = "c",
                                      .proxyLocationId = "d",
                                      .userDnsUrl = "e",
                                      .splitTunneling = SplitTunnelingSettings{1, {u"f"}},
                                      .vpnProtocol = vesp::VpnProtocol::Hydra};
};

TEST_F(VpnClientFacadeTest, ReusesAConnectionOnlyIfItBlocksTraffic) {
    EXPECT_EQ(Controller()->Connect({}), sOk);
    EXPECT_THAT(calls.Take(), ElementsAre("protocol Auto", "create", "prepare", "connect"));

    const struct {
        State state;
        result_t result;
        Lines calls;
    } kCases[] = {
        {State::Connecting, tuva::eAlreadyExists, {"info"}},
        {State::Reconnecting, tuva::eAlreadyExists, {"info"}},
        {State::Connected, tuva::eAlreadyExists, {"info"}},
        {State::TrafficLeakPrevention, sOk, {"info", "update abcde", "split", "prepare", "connect"}},
        {State::Disconnected,
         sOk,
         {"info", "release", "protocol Hydra", "create", "split", "prepare", "connect"}},
    };
    for (const auto& [state, result, expected] : kCases) {
        calls.state = state;
        EXPECT_EQ(Controller()->Connect(settings), result);
        EXPECT_EQ(calls.Take(), expected);
    }
    EXPECT_THAT(
        Traces(),
        HasSubstr("(EnsureDisconnectedOrTrafficLeakPreventionState()),(bool) failed: result = false"));

    calls.failing = "info";
    EXPECT_EQ(Controller()->Connect(settings), tuva::eAlreadyExists);
}

TEST_F(VpnClientFacadeTest, UpdatesSplitTunnelingOfAReusedConnectionOnlyIfChanged) {
    const struct {
        State state;
        ConnectionSettings settings;
        std::string split;
        bool fails = false;
    } kCases[] = {
        {State::Disconnected, settings, "split"},
        {State::TrafficLeakPrevention, settings, ""},
        {State::TrafficLeakPrevention, {}, "split none", true},
        {State::TrafficLeakPrevention, {}, "split none"},
        {State::TrafficLeakPrevention, {}, ""},
        {State::TrafficLeakPrevention, settings, "split"},
        {State::Disconnected, settings, "split", true},
        {State::TrafficLeakPrevention, settings, "split"},
        {State::Disconnected, settings, "split"},
    };
    for (int row = 0; const auto& [state, wanted, split, fails] : kCases) {
        calls.state = state;
        calls.failing = fails ? split : "";
        if (fails)
            EXPECT_THROW(std::ignore = Controller()->Connect(wanted), tuva::CheckResultFailedException);
        else
            EXPECT_EQ(Controller()->Connect(wanted), sOk);
        std::string passed;
        for (const std::string& call : calls.Take())
            if (call.starts_with("split")) passed += call;
        EXPECT_EQ(passed, split) << row;
        ++row;
    }
}

TEST_F(VpnClientFacadeTest, ThrowsWhenAnyStepOfConnectingFails) {
    for (const char* step : {"protocol", "create", "split", "prepare", "connect", "update"}) {
        calls.failing = step;
        if (calls.failing == "update") calls.state = State::TrafficLeakPrevention;
        EXPECT_THAT([&] { std::ignore = Controller()->Connect(settings); },
                    testing::Throws<tuva::CheckResultFailedException>(
                        testing::Property(&tuva::exception::GetResultCode, tuva::eNotReady)));
        EXPECT_THAT(calls.Take().back(), testing::StartsWith(step));
    }
}

TEST_F(VpnClientFacadeTest, ForwardsCallsOnlyWhileAConnectionExists) {
    const auto order = [&] {
        ConnectionInfo info;
        return std::vector{Controller()->GetConnectionInfo(info), Controller()->BlockInternetTraffic(),
                           Controller()->Disconnect(vesp::ConnectionStateReason::UserSwitch)};
    };
    EXPECT_THAT(order(), testing::Each(tuva::eNotFound));
    ASSERT_EQ(Controller()->Connect({}), sOk);
    calls.Take();
    calls.failing = "block";
    EXPECT_THAT(order(), ElementsAre(sOk, tuva::eNotReady, sOk));

    stopping = true;
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_THAT(order(), testing::Each(tuva::eNotFound));
    EXPECT_THROW(std::ignore = Controller()->Connect({}), tuva::CheckFailedException);
    EXPECT_THAT(calls.Take(), ElementsAre("info", "block", "disconnect UserSwitch", "release"));
}

TEST_F(VpnClientFacadeTest, PassesAnyPreferredProviderToTheClient) {
    EXPECT_EQ(Configurator()->SetPreferredVpnProvider(VpnProvider{9}), sOk);
    EXPECT_THAT(calls.Take(), ElementsAre("provider 9"));
    EXPECT_THAT(Traces(), HasSubstr("Set preferred vpn provider Unknown"));
    calls.failing = "provider";
    EXPECT_THROW(std::ignore = Configurator()->SetPreferredVpnProvider({}), tuva::CheckResultFailedException);
}

TEST_F(VpnClientFacadeTest, TreatsBlockReasonsAsBits) {
    EXPECT_EQ(Configurator()->BlockRequests(2), sOk);
    for (const std::uint32_t reason : {1, 6, 2}) EXPECT_EQ(Configurator()->RemoveBlockRequests(reason), sOk);
    EXPECT_THAT(Traces(), HasSubstr("Remove block requests with reason 6"));
    EXPECT_THAT(Traces(), Not(testing::ContainsRegex("Remove block requests with reason [12]")));
}

TEST_F(VpnClientFacadeTest, CannotBeCreatedWhenSubscribingFails) {
    struct Refusing final : tuva::Implements<tuva::ISubscriptionTo<IInternetStateEvents>> {
        result_t Subscribe(IInternetStateEvents*) override { return tuva::eOutOfMemory; }
        result_t Unsubscribe(IInternetStateEvents*) override { return tuva::eNotFound; }
    };
    Put<tuva::ISubscriptionTo<IInternetStateEvents>>(tuva::Make<Refusing>());
    EXPECT_THROW(Controller(), tuva::CheckResultFailedException);
}

}  // namespace
}  // namespace bl::vpn
