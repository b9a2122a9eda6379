/*
 * Exercises the simulated VPN client by itself, without the product around it. A test creates a
 * connection or sends a request, moves the simulated clock with Pass, and then reads what the
 * sinks recorded: Events keeps the states of connections, Receiver the answers and errors of
 * requests. Calls return at once with only their acceptance, while outcomes arrive later through
 * the timer. Records may therefore be read only after Pass, which waits until the due work is
 * done.
 */
#include "host/vpn/vpn_client.h"

#include <gmock/gmock.h>

#include "host/framework/timer.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using namespace std::chrono_literals;
using namespace tuva;
using namespace vpn_client_facade;
using testing::ElementsAre;
using testing::IsEmpty;
using State = vesp::ConnectionState;
using Reason = vesp::ConnectionStateReason;

// Records state changes in the order of arrival and accepts the other events without keeping them.
struct Events final : Implements<IVpnServiceConnectionEvents> {
    result_t OnStateChanged(State state, Reason reason, const string8_t&) override {
        states.emplace_back(state, reason);
        // Lets a test drop its reference to the connection from inside the connection's own event.
        // It does nothing when the pointer is empty.
        released.reset();
        return sOk;
    }
    result_t OnReconnectionAttempt(const ReconnectionAttempt&) override { return sOk; }
    result_t OnConnectionEvent(std::uint32_t) override { return sOk; }

    std::vector<std::pair<State, Reason>> states;
    InterfacePtr<IVpnServiceConnection> released;  // during the next event
};

// One template serves every kind of request: Answer and Id select the sink interface that it
// implements.
template <class Answer, InterfaceId Id>
struct Receiver final : Implements<IVpnResultSink<Answer, Id>> {
    // The comma operator stores the answer first and then yields sOk as the result.
    result_t OnResult(const Answer& answer) override { return answers.push_back(answer), sOk; }
    result_t OnError(result_t error) override { return errors.push_back(error), sOk; }

    std::vector<Answer> answers;
    std::vector<result_t> errors;
};

struct VpnClientTest : testing::Test {
    // Runs before the members are destroyed, so due work can still use the client and the sinks.
    ~VpnClientTest() override { timer->AwaitDue(); }

    // All connections of a test report to the same events object, so their states end up in one
    // list.
    InterfacePtr<IVpnServiceConnection> Create(const ConnectionSettings& settings = {}) {
        InterfacePtr<IVpnServiceConnection> connection;
        EXPECT_EQ(client->CreateConnection(settings, events.get(), connection), sOk);
        return connection;
    }
    // Advancing the clock only makes work due; the wait lets it finish before a test reads the
    // results. Pass(0ms) handles work that is due already.
    void Pass(std::chrono::milliseconds time) {
        machine.clock().Advance(time);
        timer->AwaitDue();
    }

    // The order of the members matters: the machine is created first and destroyed last, the timer
    // needs the pools, and the client needs both.
    winapi::Machine machine;
    const InterfacePtr<ThreadPoolFactory> pools = Make<ThreadPoolFactory>();
    const InterfacePtr<Timer> timer = Make<Timer>(pools);
    const InterfacePtr<VpnClient> client = Make<VpnClient>(*timer, *pools);
    const InterfacePtr<Events> events = Make<Events>();
    // Overwritten by each request, so it refers to the latest one only.
    VpnClient::Request request;
};

TEST_F(VpnClientTest, ConnectsAfterADelayAndRejectsInvalidCalls) {
    const auto connection = Create({.outLocationRegion = "us", .outLocationId = "us-lax"});
    ASSERT_EQ(connection->Connect(), sOk);
    // One millisecond short of the 800 that connecting takes. Until then a second Connect is
    // refused, traffic can't be blocked, and there is no tunnel to drop.
    Pass(799ms);
    EXPECT_EQ(connection->Connect(), eAlreadyExists);
    EXPECT_EQ(connection->BlockInternetTraffic(), eInvalidState);
    EXPECT_FALSE(client->DropTunnel());

    // Completes the 800 milliseconds.
    Pass(1ms);
    ConnectionInfo info;
    ASSERT_EQ(connection->GetConnectionInfo(info), sOk);
    EXPECT_EQ(info.state, State::Connected);
    EXPECT_EQ(info.locationRegion + " " + info.locationCity, "US Los Angeles");
    EXPECT_FALSE(info.proxyLocationRegion);

    events->states.clear();
    // Disconnecting twice is allowed, and both calls fire an event, hence the two equal entries
    // expected below.
    for (int i = 0; i < 2; ++i) ASSERT_EQ(connection->Disconnect(Reason::UserSwitch), sOk);
    Pass(1s);
    EXPECT_EQ(events->states, std::vector(2, std::pair(State::Disconnected, Reason::UserSwitch)));
}

TEST_F(VpnClientTest, RejectsARegionWithoutServers) {
    const auto connection = Create({.outLocationRegion = "xx"});
    // The call is accepted even though the region has no servers; the rejection arrives later as
    // an event.
    ASSERT_EQ(connection->Connect(), sOk);
    Pass(1s);
    EXPECT_EQ(events->states.back(), std::pair(State::Disconnected, Reason::RegionIsNotSupported));
}

TEST_F(VpnClientTest, FiresNoEventsAfterTheConnectionIsReleased) {
    // The only lasting reference is the one in events, and the first event drops it. The raw
    // pointer must not be used after that.
    IVpnServiceConnection* const connection = (events->released = Create()).get();
    ASSERT_EQ(InterfacePtr(connection)->Connect(), sOk);
    Pass(0ms);
    // Longer than connecting takes, so a Connected event would have been recorded if the release
    // hadn't ended the attempt.
    Pass(1s);
    EXPECT_THAT(events->states, ElementsAre(std::pair(State::Connecting, Reason::ClientRequest)));
    EXPECT_FALSE(client->tunnel());
}

TEST_F(VpnClientTest, AnswersRequestsWithItsServersAndProviders) {
    // Adds an entry for one locale. The request for "fr" has none of its own and gets SdWanGlobal.
    client->Change([](VpnSetup& setup) { setup.providers.push_back({"de-DE", VpnProvider::Pango}); });
    const auto regions = Make<Receiver<ProfileRegions, IRegionsResultSink::kIid>>();
    const auto profiles = Make<Receiver<Profiles, IProfilesResultSink::kIid>>();
    const auto providers = Make<Receiver<ProviderSettingsList, IProviderSettingsResultSink::kIid>>();
    // The second call replaces the first request while it is pending. Both answers still arrive,
    // so letting go of a request doesn't cancel it.
    for (const char* profile : {"DefaultProfile", "Streaming"})
        ASSERT_EQ(client->RequestProfileRegions(profile, regions.get(), request), sOk);
    ASSERT_EQ(client->RequestAvailableProfiles(profiles.get(), request), sOk);
    for (const char* locale : {"de-DE", "fr"})
        ASSERT_EQ(client->RequestProviderSettings({locale}, providers.get(), request), sOk);
    Pass(0ms);

    EXPECT_EQ(regions->answers.at(0).regions.size(), 4u);
    EXPECT_EQ(regions->answers.at(0).regions.back().locations.size(), 2u);
    EXPECT_EQ(regions->answers.at(1).profile, "Streaming");
    // Servers without the Streaming profile are left out, so New York comes first here.
    EXPECT_EQ(regions->answers.at(1).regions.at(0).locations.at(0).city, "New York");
    EXPECT_EQ(profiles->answers.at(0).size(), 4u);
    EXPECT_EQ(providers->answers.at(0).at(0).provider, VpnProvider::Pango);
    EXPECT_EQ(providers->answers.at(1).at(0).provider, VpnProvider::SdWanGlobal);
    // The last request has been answered, so there is nothing left to cancel.
    EXPECT_EQ(request->Cancel(), sFalse);
}

TEST_F(VpnClientTest, SimulatesFailedAndHeldRequests) {
    const auto sink = Make<Receiver<Features, IFeaturesResultSink::kIid>>();
    // Replaces the whole fate, so nothing remains from the call before. It returns the immediate
    // result; what comes later is found in the sink.
    const auto ask = [&](VpnRequestFate fate) {
        client->Change([&](VpnSetup& setup) { setup.featuresRequests = fate; });
        const result_t result = client->RequestFeatures(sink.get(), request);
        Pass(0ms);
        return result;
    };
    EXPECT_EQ(ask({.error = eNetworkError}), sOk);
    // A refusal fails the call itself: no request is handed out and the sink hears nothing. An
    // error, in contrast, reaches the sink after an accepted call.
    EXPECT_EQ(ask({.refusal = eNotReady}), eNotReady);
    EXPECT_FALSE(request);
    EXPECT_THAT(sink->errors, ElementsAre(eNetworkError));

    EXPECT_EQ(ask({.held = true}), sOk);
    EXPECT_EQ(ask({.held = true}), sOk);
    // Cancels only the second of the two held requests, so releasing them yields one answer
    // instead of two.
    EXPECT_EQ(request->Cancel(), sOk);
    EXPECT_THAT(sink->answers, IsEmpty());
    client->AnswerHeldRequests();
    Pass(0ms);
    EXPECT_THAT(sink->answers, ElementsAre(Features{"ad-block", "anti-tracking"}));
}

}  // namespace
}  // namespace host
