#include "bl/core/lifecycle.h"
#include "bl/network/internet_state.h"
#include "bl/network/net_detect.h"
#include "threads/fixtures.h"
#include "tuva/host/network.h"
#include "winapi/machine/system.h"

namespace bl::network {
namespace {

using network_state_provider::INetworkStateEvents;
using Urls = tuva::vector_t<tuva::string8_t>;

struct FakeDetector final : tuva::Implements<INetDetect> {
    result_t Subscribe(std::uint32_t type) override { return log.Add("subscribe " + std::to_string(type)); }
    result_t Unsubscribe(std::uint32_t type) override {
        return log.Add("unsubscribe " + std::to_string(type));
    }
    result_t IsInetAvailable() override { return sOk; }
    Log log;
};

struct Listener final : tuva::Implements<INetworkStateEvents, IInternetStateEvents> {
    result_t OnNetworkStateChanged(NetworkState state) override {
        return log.Add("network " + std::to_string(static_cast<int>(state)));
    }
    result_t OnInternetStateChanged(InternetState state) override {
        return log.Add("internet " + std::to_string(static_cast<int>(state)));
    }
    Log log;
};

struct StatusSink final : tuva::Implements<INetworkStatusSink> {
    explicit StatusSink(Log& log) : log(log) {}
    result_t OnNetworkStatusChanged(std::uint32_t available) override {
        return log.Add("available " + std::to_string(available));
    }
    Log& log;
};

struct NetworkStatusTest : SitesFixture {
    NetworkStatusTest() {
        Put<INetDetect>(detector);
        PutEvents<INetDetectEvents>();
        PutEvents<tuva::INetworkInfoProviderEvents>();
        Register(kNetworkStatusProviderLogic);
    }
    Urls PingUrls() {
        Urls urls;
        Get<INetDetectSettings>()->GetPingUrls(urls);
        return urls;
    }

    const InterfacePtr<FakeDetector> detector = tuva::Make<FakeDetector>();
};

TEST_F(NetworkStatusTest, ReportsOnlyChanges) {
    const auto listener = tuva::Make<Listener>();
    Subscribe<INetworkStateEvents>(listener.get());
    Subscribe<IInternetStateEvents>(listener.get());
    const auto sink = tuva::Make<StatusSink>(listener->log);
    EXPECT_EQ(Get<INetworkStatusProvider>()->Subscribe(sink.get()), sOk);

    using enum NetDetectStatus;
    for (const auto status : {NetworkLost, InternetLost, Unspecified, NetworkDetected, NetworkDetected,
                              InternetDetected, InternetDetected, NetworkLost})
        Fire(&INetDetectEvents::OnNetDetectStatusChanged, status);
    EXPECT_THAT(listener->log.Take(), ElementsAre("network 1", "available 1", "internet 1", "network 2"));
    InternetState internet{};
    std::uint32_t available = 7;
    EXPECT_EQ(Get<INetworkStateProvider>()->GetInternetState(internet), sOk);
    EXPECT_EQ(Get<INetworkAvailability>()->IsNetworkAvailable(available), sOk);
    EXPECT_EQ(internet, InternetState::Available);
    EXPECT_EQ(available, 0);

    EXPECT_EQ(Get<INetworkStatusProvider>()->UnsubscribeAndWait(sink.get()), sOk);
    EXPECT_EQ(Get<INetworkStatusProvider>()->Unsubscribe(sink.get()), tuva::eNotFound);
}

TEST_F(NetworkStatusTest, KeepsDetectionRunningFromDelayedStartToStop) {
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Fire(&tuva::INetworkInfoProviderEvents::OnNetworkChanged, 1);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Fire(&tuva::INetworkInfoProviderEvents::OnNetworkChanged, 1);
    EXPECT_THAT(detector->log.Take(), ElementsAre("subscribe 1", "subscribe 1", "unsubscribe 1"));
}

TEST_F(NetworkStatusTest, PutsSitesOfTheUsersRegionFirst) {
    WriteConfig(Config(R"(<site url="World" region="*" weight="0"/><Site url="no"/><sites url="no"/><site/>)",
                       R"(<site url="HOME" region="DE;US" weight="x"/>)"));
    EXPECT_THAT(PingUrls(), ElementsAre("home", "world"));
    machine.facts()->region.clear();
    EXPECT_THAT(PingUrls(), ElementsAre("world", "home"));
}

TEST_F(NetworkStatusTest, ShufflesSitesByWeight) {
    WriteConfig(Config(R"(<site url="three" weight="3"/><site url="none" weight="0"/><site url="one"/>)"));
    int heavyFirst = 0;
    for (int draw = 0; draw < 400; ++draw) {
        const Urls urls = PingUrls();
        ASSERT_EQ(urls.at(2), "none");
        heavyFirst += urls[0] == "three";
    }
    EXPECT_NEAR(heavyFirst, 300, 60);  // seven standard deviations
}

TEST_F(NetworkStatusTest, ProbesDefaultSitesWhenTheConfigurationListsNone) {
    EXPECT_THAT(PingUrls(), IsEmpty());
    const auto defaults = ElementsAre("https://www.norvane.example", "http://support.norvane.example");
    environment->Set(u"UpdateConfig", u"missing.xml");
    EXPECT_THAT(PingUrls(), defaults);
    for (const std::string& config : {Config(""), std::string("<config"), std::string("\x1F\x8B damaged")}) {
        for (const char16_t* name : {u"config.xml", u"config.xms"}) {
            WriteConfig(config, name);
            EXPECT_THAT(PingUrls(), defaults);
        }
    }
}

}  // namespace
}  // namespace bl::network
