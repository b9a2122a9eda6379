// Tests the detector through its logic, on the machine's network.
#include <future>

#include "bl/core/lifecycle.h"
#include "bl/network/net_detect.h"
#include "fixtures.h"
#include "tuva/host/network.h"
#include "winapi/machine/network.h"
#include "winapi/network.h"
#include "winapi/time.h"

namespace bl::network {
namespace {

using Endpoint = winapi::Network::Endpoint;
using Reach = winapi::Network::Reach;
using Addresses = tuva::vector_t<tuva::string8_t>;

constexpr std::uint32_t kInternet = INetDetect::kInternet, kNetwork = INetDetect::kNetwork;

struct Settings final : tuva::Implements<INetDetectSettings> {
    // The port is filled in even when the address is empty. An empty address stands for no proxy,
    // and the sites are then probed directly.
    void GetProxy(ProxyQuery& query) override { query.address = proxy, query.port = 3128; }
    void GetPingUrls(Addresses& answer) override {
        // The exchange clears the flag, so one call throws and the next one gets the list.
        if (throws.exchange(false)) throw std::runtime_error("no list");
        answer = urls;
    }
    void ImpersonateForDetection() override { ++impersonations; }

    Addresses urls{"https://www.norvane.example"};
    tuva::string8_t proxy;
    // The detector's thread uses these two fields while the test reads or sets them.
    std::atomic<bool> throws = false;
    std::atomic<int> impersonations = 0;
};

struct Resolver final : tuva::Implements<tuva::IHostResolver, tuva::ISystemHostResolver> {
    // A refresh that fails is counted too.
    result_t RefreshDnsServersList() override { return ++refreshes, refreshResult; }
    result_t ResolveHost(std::string_view name, Addresses& addresses) override {
        // A name without addresses still counts as a success, so the caller has to look at the
        // list and not just at the result.
        for (const auto& address : winapi::Machine::Current().network().hosts().Resolve(name))
            addresses.emplace_back(address);
        return sOk;
    }
    result_t Resolve(std::u16string_view name, Addresses& addresses) override {
        // Knows a single name, which shows whether the detector turned to the system's resolver.
        return name == u"system.test" ? (addresses = {"192.0.2.99"}, sOk) : tuva::eNotFound;
    }

    std::atomic<int> refreshes = 0;
    result_t refreshResult = sOk;
};

struct Listener final : tuva::Implements<INetDetectEvents> {
    result_t OnNetDetectStatusChanged(NetDetectStatus status) override {
        // The status value is the index, so this order must follow the numeric values of
        // NetDetectStatus.
        constexpr const char* kNames[] = {"?", "-internet", "+internet", "-network", "+network"};
        // Runs before the entry is added, so a notification that unsubscribes its own listener is
        // still recorded.
        if (then) then();
        return log.Add(kNames[static_cast<int>(status)]);
    }
    Log log;
    std::function<void()> then;
};

struct NetDetectorTest : vesp::LogicTest {
    NetDetectorTest() {
        Put<INetDetectSettings>(settings);
        Put<tuva::IHostResolver>(resolver);
        Put<tuva::ISystemHostResolver>(resolver);
        Register(kNetDetectLogic);
        Subscribe<INetDetectEvents>(listener.get());
        // Records attempts to connect, successful or not, as "address port".
        network.OnConnect([this](const std::string& address, winapi::WORD port) {
            std::ignore = probes.Add(address + " " + std::to_string(port));
        });
    }
    ~NetDetectorTest() override {
        // The logic has to stop before the handles are compared, because it may hold some while it
        // runs. This checks every test of the fixture for leaked handles.
        Stop();
        EXPECT_EQ(machine.OpenHandles(), handlesOfTheHost);
    }
    // Waits in three steps: pending work may wake the detector's thread, and that thread may in
    // turn leave notifications to deliver once it is idle.
    void Settle() override {
        LogicTest::Settle();
        EXPECT_TRUE(machine.clock().AwaitIdle(kNetDetectorThread, std::chrono::steady_clock::now() + 60s));
        LogicTest::Settle();
    }
    InterfacePtr<INetDetect> Detector() { return Get<INetDetect>(); }
    std::vector<std::string> Heard() { return Settle(), listener->log.Take(); }
    // Each subscription makes the detector check again.
    std::vector<std::string> Watch(std::uint32_t type = kInternet) {
        // The subscription is not taken back, so the count grows with each call of Watch in a
        // test.
        EXPECT_EQ(Detector()->Subscribe(type), sOk);
        return Heard();
    }

    // Initialized before the constructor's body registers the logic, so this is the state to which
    // the machine must return.
    const std::vector<std::string> handlesOfTheHost = machine.OpenHandles();
    winapi::Network& network = machine.network();
    const InterfacePtr<Settings> settings = tuva::Make<Settings>();
    const InterfacePtr<Resolver> resolver = tuva::Make<Resolver>();
    const InterfacePtr<Listener> listener = tuva::Make<Listener>();
    Log probes;
};

TEST_F(NetDetectorTest, RepeatsChecksOnlyWhileTheInternetIsUnavailable) {
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    EXPECT_THAT(probes.Take(), ElementsAre("192.0.2.10 443"));
    // Once the internet is found, the thread waits without a timeout: a whole day passes without
    // another wait.
    const int waits = machine.Calls("WaitForMultipleObjects");
    Advance(24h);
    EXPECT_EQ(machine.Calls("WaitForMultipleObjects"), waits);

    network.SetReach(Reach::Off);
    EXPECT_THAT(Heard(), ElementsAre("-network", "-internet"));
    // Without a network there is nothing to probe.
    EXPECT_THAT(probes.Take(), IsEmpty());
    network.SetReach(Reach::Local);
    EXPECT_THAT(Heard(), ElementsAre("+network"));
    // With just a local network, checks repeat every 180 seconds: 179 seconds stay silent and one
    // more brings both notifications. They come again in the second round, so they report the
    // result of a check and not a change.
    for (int round = 0; round < 2; ++round) {
        Advance(179s);
        EXPECT_THAT(Heard(), IsEmpty());
        Advance(1s);
        EXPECT_THAT(Heard(), ElementsAre("+network", "-internet"));
    }
    network.SetReach(Reach::Internet);
    EXPECT_THAT(Heard(), ElementsAre("+network", "+internet"));
    Advance(1h);
    EXPECT_THAT(Heard(), IsEmpty());

    network.SetConnectivity(winapi::NLM_CONNECTIVITY_IPV4_LOCALNETWORK);  // the probe still succeeds
    EXPECT_THAT(Heard(), ElementsAre("+network"));
}

TEST_F(NetDetectorTest, ProbesTheSitesInOrderOrOnlyTheProxy) {
    // The expected probes show the order used: IPv4 addresses first, from last to first, then IPv6
    // addresses as listed.
    network.hosts().Set("many.test", {"2001:db8::1", "192.0.2.1", "2001:db8::2", "192.0.2.2"});
    settings->urls = {"",
                      "many.test",
                      "http://",
                      "/path",
                      "unknown.test",
                      "HTTPS://system.test/x",
                      "https://[2001:db8::3]:8080",
                      "www.norvane.example",
                      "never.norvane.example:1"};
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    EXPECT_THAT(probes.Take(), ElementsAre("192.0.2.2 80", "192.0.2.1 80", "2001:db8::1 80", "2001:db8::2 80",
                                           "192.0.2.99 443", "2001:db8::3 8080", "192.0.2.10 80"));
    // With a proxy set, the sites are not tried directly, and a proxy that cannot be reached means
    // no internet.
    settings->proxy = "192.0.2.80";
    EXPECT_THAT(Watch(), ElementsAre("+network", "-internet"));
    EXPECT_THAT(probes.Take(), ElementsAre("192.0.2.80 3128"));
    // A list without a usable URL counts as available internet and needs no probe, even though the
    // proxy is still set.
    settings->urls = {""};
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    EXPECT_THAT(probes.Take(), IsEmpty());
}

TEST_F(NetDetectorTest, CountsSubscriptionsOfEachType) {
    // Unsubscribing without a subscription succeeds and does not push the count below zero, or the
    // next subscription would have no effect.
    EXPECT_EQ(Detector()->Unsubscribe(kNetwork), sOk);
    EXPECT_THAT(Watch(kNetwork), ElementsAre("+network"));
    EXPECT_THAT(probes.Take(), IsEmpty());
    // Two subscriptions minus one leave one, so the loss of the internet is still reported below.
    Watch(), Watch();
    EXPECT_EQ(Detector()->Unsubscribe(kInternet), sOk);
    network.SetReach(Reach::Off);
    EXPECT_THAT(Heard(), ElementsAre("-network", "-internet"));
    // The second call is one too many and must not affect the network subscription, which goes on
    // reporting.
    for (int call = 0; call < 2; ++call) EXPECT_EQ(Detector()->Unsubscribe(kInternet), sOk);
    network.SetReach(Reach::Internet);
    EXPECT_THAT(Heard(), ElementsAre("+network"));
    EXPECT_EQ(Detector()->Unsubscribe(kNetwork), sOk);
    network.SetReach(Reach::Off);
    EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(NetDetectorTest, IgnoresFailedSubscriptions) {
    // The detector cannot create its thread, so the subscription fails. Had it been counted
    // anyway, the next Watch would also report the internet.
    machine.Fail("_beginthreadex", {.error = 8});
    EXPECT_TRUE(Failed(Detector()->Subscribe(kInternet)));
    EXPECT_THAT(Watch(kNetwork), ElementsAre("+network"));
}

TEST_F(NetDetectorTest, TellsWhetherTheInternetIsAvailable) {
    EXPECT_EQ(Detector()->IsInetAvailable(), sOk);  // from a probe, because there are no subscribers
    network.SetReach(Reach::Off);
    EXPECT_EQ(Detector()->IsInetAvailable(), tuva::sFalse);
    Watch(kNetwork);
    probes.Take();
    EXPECT_EQ(Detector()->IsInetAvailable(), tuva::sFalse);  // from the last connectivity
    EXPECT_THAT(probes.Take(), IsEmpty());

    network.SetReach(Reach::Internet);
    Watch();
    probes.Take();
    EXPECT_EQ(Detector()->IsInetAvailable(), sOk);  // from the last state
    EXPECT_THAT(probes.Take(), IsEmpty());
    // Now only the network subscription is left. The last internet state no longer serves as the
    // answer, and a new probe meets the refusing endpoint.
    EXPECT_EQ(Detector()->Unsubscribe(kInternet), sOk);
    network.SetEndpoint("192.0.2.10", 443, Endpoint::Refuses);
    EXPECT_EQ(Detector()->IsInetAvailable(), tuva::sFalse);
}

TEST_F(NetDetectorTest, ReportsBeingOnlineWhenTheEnvironmentForcesIt) {
    network.SetReach(Reach::Off);
    // The value "0" forces nothing and the real state is reported, whereas "yes" below overrides
    // the missing network.
    environment->Set(u"ForcedInternetAvailable", u"0");
    EXPECT_THAT(Watch(), ElementsAre("-network", "-internet"));
    environment->Set(u"ForcedInternetAvailable", u"yes");
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    EXPECT_THAT(probes.Take(), IsEmpty());
}

TEST_F(NetDetectorTest, ReportsBeingOnlineWhenTheSystemRefusesEvents) {
    network.SetReach(Reach::Off);
    // Without events the detector could not notice a later change, so it settles on being online
    // and does not check again, although the network is off.
    machine.Fail("IConnectionPoint::Advise", {.error = 5});
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    Advance(1h);
    EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(NetDetectorTest, PollsUntilTheNetworkListManagerIsAvailable) {
    // The next check comes 3 seconds after an offline answer and 10 seconds after an online one.
    // The steps of 2999 and 9999 ms stop one millisecond short of these limits.
    machine.Fail("INetworkListManager::GetConnectivity", {.error = 5, .times = 3});
    EXPECT_THAT(Watch(), ElementsAre("-internet"));
    // The subscription to the system's events is taken back when the connectivity cannot be read.
    EXPECT_EQ(machine.Calls("IConnectionPoint::Unadvise"), 1);
    environment->Set(u"ForcedInternetAvailable", u"1");
    Advance(2999ms);
    EXPECT_THAT(Heard(), IsEmpty());
    Advance(1ms);
    EXPECT_THAT(Heard(), ElementsAre("+network", "+internet"));
    environment->Set(u"ForcedInternetAvailable", u"0");
    Advance(9999ms);
    EXPECT_THAT(Heard(), IsEmpty());
    Advance(1ms);
    EXPECT_THAT(Heard(), ElementsAre("-network", "-internet"));

    Advance(3s);
    EXPECT_THAT(Heard(), ElementsAre("+network", "+internet"));
    // Events work again: the loss is heard without moving the clock.
    network.SetReach(Reach::Off);
    EXPECT_THAT(Heard(), ElementsAre("-network", "-internet"));
}

TEST_F(NetDetectorTest, CountsDialUpConnections) {
    // Two of the three entries are connected, hence the 2 in the trace.
    network.SetDialUps({winapi::RASCS_Connected, 0, winapi::RASCS_Connected});
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    EXPECT_THAT(Traces(), HasSubstr("2 active RAS connection(s)"));
    // Error 603 means that the buffer is too small, so 33 entries exceed what the detector makes
    // room for. The failure is traced and does not change the result of the check.
    network.SetDialUps(std::vector<winapi::DWORD>(33));
    EXPECT_THAT(Watch(), ElementsAre("+network", "+internet"));
    EXPECT_THAT(Traces(), HasSubstr("RasEnumConnections has failed  : 603"));
}

TEST_F(NetDetectorTest, RetriesFailedChecks) {
    // The two faults spoil two separate checks, 10 seconds apart. The third check, after 20
    // seconds, is the first to complete.
    machine.Fail("CoInitializeEx", {.error = 0x8007000E});
    settings->throws = true;
    EXPECT_THAT(Watch(), IsEmpty());
    Advance(10s);
    EXPECT_THAT(Heard(), IsEmpty());
    Advance(10s);
    EXPECT_THAT(Heard(), ElementsAre("+network", "+internet"));
}

TEST_F(NetDetectorTest, RefreshesItsIdentityAndTheDnsServers) {
    // Leaves the tick count 10,001 ms before zero, so the wrap falls within the 30 seconds below.
    // A plain comparison of tick values would go wrong there, while an unsigned difference still
    // gives 30,000.
    Advance(std::chrono::milliseconds(0xFFFFFFFF - winapi::GetTickCount() - 10'000));  // the ticks wrap soon
    Watch();
    Advance(30s);
    network.ChangeAdapter(winapi::MibParameterNotification);
    Watch();
    // After exactly 30 seconds the identity is still fresh. The extra millisecond below makes the
    // next check renew it.
    EXPECT_EQ(settings->impersonations, 1);
    // A changed parameter of an adapter does not call for new DNS servers, but an added instance
    // does.
    EXPECT_EQ(resolver->refreshes, 0);

    Advance(1ms);
    resolver->refreshResult = tuva::eUnexpected;
    network.ChangeAdapter(winapi::MibAddInstance);
    Watch();
    resolver->refreshResult = sOk;
    // The first of these checks repeats the failed refresh, and the second finds nothing to do,
    // which makes two refreshes in all.
    Watch(), Watch();
    EXPECT_EQ(settings->impersonations, 2);
    EXPECT_EQ(resolver->refreshes, 2);
}

TEST_F(NetDetectorTest, StopsWithinASecondWhileProbingASilentSite) {
    network.SetEndpoint("192.0.2.10", 443, Endpoint::Silent);
    // Nothing is reported while the probe hangs; it is given up within 21 seconds.
    EXPECT_THAT(Watch(), IsEmpty());
    Advance(21s);
    EXPECT_THAT(Heard(), ElementsAre("+network", "-internet"));

    EXPECT_THAT(Watch(), IsEmpty());
    std::promise<void> terminated;
    // The hook must be in place before the stop begins. It marks the moment when the stopping
    // thread waits for the detector's thread, so the clock moves only after the request to end.
    machine.Before("WaitForSingleObjectEx", [&] { terminated.set_value(); });  // joining the thread
    // The event returns once the detector's thread has ended, which needs the clock to move, so it
    // has to be fired from another thread.
    auto stop = std::async(std::launch::async, [&] { Fire(&IGoingToStopEvent::OnGoingToStop); });
    terminated.get_future().wait();
    machine.clock().Advance(1s);
    stop.get();
    EXPECT_THAT(Heard(), IsEmpty());
    EXPECT_EQ(Detector()->IsInetAvailable(), tuva::eInvalidState);
}

TEST_F(NetDetectorTest, EndsProbesOfCallersWhenTheProductStops) {
    network.SetEndpoint("192.0.2.10", 443, Endpoint::Silent);
    std::promise<void> probing;
    // A promise can be fulfilled once, so this relies on a single attempt to connect.
    network.OnConnect([&](const std::string&, winapi::WORD) { probing.set_value(); });
    auto answer = std::async(std::launch::async, [&] { return Detector()->IsInetAvailable(); });
    probing.get_future().wait();
    // The caller's probe looks for the stop at intervals of simulated time, so the loop below
    // keeps moving the clock until the answer arrives.
    Fire(&IGoingToStopEvent::OnGoingToStop);
    while (answer.wait_for(1ms) != std::future_status::ready) machine.clock().Advance(1s);
    // An interrupted probe counts as no internet and not as an error.
    EXPECT_EQ(answer.get(), tuva::sFalse);
    EXPECT_THAT(Traces(), HasSubstr("Terminate event signaled"));
}

TEST_F(NetDetectorTest, UsesAReplacementDetector) {
    struct Other final : tuva::Implements<INetDetect, INetDetectNotifier> {
        // Calls back from within Subscribe, so the callback must be set before the first
        // subscription: calling an empty std::function throws.
        result_t Subscribe(std::uint32_t) override { return notify(NetDetectStatus::NetworkLost), sOk; }
        result_t Unsubscribe(std::uint32_t) override { return sOk; }
        result_t IsInetAvailable() override { return sOk; }
        result_t SetNotifyCallback(std::function<void(NetDetectStatus)> callback) override {
            return notify = callback, sOk;
        }
        std::function<void(NetDetectStatus)> notify;
    };
    Watch();
    const auto other = tuva::Make<Other>();
    // A null detector is refused.
    EXPECT_TRUE(Failed(Get<INetDetectOverride>()->SetNetDetect(nullptr)));
    EXPECT_EQ(Get<INetDetectOverride>()->SetNetDetect(other.get()), sOk);
    EXPECT_THAT(Watch(), ElementsAre("-network"));
    Stop();
    // The replacement keeps its callback beyond the life of the logic, so the callback must not
    // rely on the logic still existing.
    other->notify(NetDetectStatus::NetworkDetected);  // after the logic's destruction
}

// --- The older framework's subscriber -----------------------------------------------------------------

struct OstrelSubscriberTest : NetDetectorTest {
    InterfacePtr<IOstrelNetDetectSubscription> Source() { return Get<IOstrelNetDetectSubscription>(); }
    // Returns when the subscriber is about to wait.
    std::future<result_t> SubscribeBeside(Listener& sink) {
        // Shared ownership keeps the promise alive for the hook, which may exist longer than this
        // function runs.
        const auto waits = std::make_shared<std::promise<void>>();
        machine.Before("WaitForSingleObjectEx", [waits] { waits->set_value(); });
        auto result =
            std::async(std::launch::async, [source = Source(), &sink] { return source->Subscribe(&sink); });
        waits->get_future().wait();
        return result;
    }

    const InterfacePtr<Listener> first = tuva::Make<Listener>(), second = tuva::Make<Listener>();
};

TEST_F(OstrelSubscriberTest, MakesASecondSubscriberWaitForTheFirst) {
    // Without a subscriber this succeeds and must not free a second place, or the wait below would
    // not happen.
    EXPECT_EQ(Source()->Unsubscribe(), sOk);
    EXPECT_EQ(Source()->Subscribe(first.get()), sOk);
    auto waiting = SubscribeBeside(*second);
    // Only the first listener holds the place now, so it alone hears this check. After it
    // unsubscribes, the second one takes over and hears the next.
    Watch(kNetwork);
    EXPECT_EQ(Source()->Unsubscribe(), sOk);
    EXPECT_EQ(waiting.get(), sOk);
    Watch();
    EXPECT_THAT(first->log.Take(), ElementsAre("+network"));
    EXPECT_THAT(second->log.Take(), ElementsAre("+network", "+internet"));

    waiting = SubscribeBeside(*first);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    // The stop ends the wait with an error, so the first listener does not become a subscriber.
    EXPECT_EQ(waiting.get(), tuva::eNotReady);
}

TEST_F(OstrelSubscriberTest, RefusesASubscriberWhenWaitingFails) {
    // Fetched before the failure is set up, so that the failure is left for Subscribe.
    const auto source = Source();
    // The place is taken by a wait even when it is free, so a failed wait refuses a lone
    // subscriber as well.
    machine.Fail("WaitForSingleObjectEx", {.error = 5});
    EXPECT_EQ(source->Subscribe(first.get()), tuva::eAccessDenied);
}

TEST_F(OstrelSubscriberTest, AllowsUnsubscribingDuringANotification) {
    // Unsubscribing from within the notification must not deadlock. It takes effect at once: the
    // internet notification that follows is no longer delivered.
    first->then = [&] { EXPECT_EQ(Source()->Unsubscribe(), sOk); };
    EXPECT_EQ(Source()->Subscribe(first.get()), sOk);
    Watch();
    EXPECT_THAT(first->log.Take(), ElementsAre("+network"));
}

}  // namespace
}  // namespace bl::network
