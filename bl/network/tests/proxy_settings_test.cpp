#include "bl/core/tm_events.h"
#include "ostrel/records/bl_settings.h"
#include "testing/fake_settings_store.h"
#include "threads/proxy_fixture.h"

namespace bl::network {

extern const ServiceObject kProxySettingsUpgrader;

namespace {

const ProxySettings kManual{.useIEProxySettings = false,
                            .host = u"gate",
                            .port = 8080,
                            .userName = u"ann",
                            .password = u"#secret",
                            .useAuth = true};

std::string Describe(const ProxySettingsProviderSettings& settings) {
    return "mode " + std::to_string(static_cast<int>(settings.mode)) + " " +
           ProxyFixture::Describe(settings.manualServer) + (settings.useSystemSettings ? " system" : "") +
           (settings.useProxyForLocalAddresses ? " local" : "");
}

struct FakeDetector final : tuva::Implements<IProxyDetector, IProxyDetectorSettings, IProxyDetectorCache> {
    result_t GetProxies(std::u16string_view target, ProxyType type, std::uint32_t timeout,
                        tuva::vector_t<ProxyServer>& answer) override {
        answer = servers;
        std::ignore = log.Add(std::string(tuva::text::Utf16ToUtf8(target)) + " " +
                              std::to_string(static_cast<int>(type)) + " " + std::to_string(timeout));
        return result;
    }
    result_t StoreSucceedProxyAuth(const ProxyTarget&, const ProxyServer& server) override {
        return log.Add("store " + ProxyFixture::Describe(server));
    }
    result_t ApplySettings(const ProxySettingsProviderSettings& settings) override {
        return log.Add(Describe(settings));
    }
    result_t Invalidate() override { return log.Add("invalidate"); }

    tuva::vector_t<ProxyServer> servers;
    result_t result = sOk;
    Log log;
};

struct ProxySettingsTest : ProxyFixture {
    ProxySettingsTest() { Put<IProxyDetector>(detector); }
    std::string Customized() {
        tuva::any_struct_t settings{ProxySettingsProviderSettings{.mode = ProxyMode{7}}};
        Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings,
             u"network_services.ProxySettingsProvider", settings);
        return network::Describe(tuva::Cast<ProxySettingsProviderSettings>(settings));
    }

    const InterfacePtr<FakeDetector> detector = tuva::Make<FakeDetector>();
};

TEST_F(ProxySettingsTest, PassesSettingsAndChangesToTheDetector) {
    Set(kManual);
    EXPECT_EQ(Customized(), "mode 1 ann:secret@gate:8080");
    const std::pair<void (*)(ProxySettings&), const char*> cases[] = {
        {[](ProxySettings& s) { s.useProxy = false; }, "mode 0 :@:0"},
        {[](ProxySettings& s) { s.useIEProxySettings = true; }, "mode 3 :@:0 system"},
        {[](ProxySettings& s) { s.useAuth = s.bypassLocalAddresses = false; }, "mode 1 :@gate:8080 local"},
        {[](ProxySettings& s) { s.password = u"of another machine"; }, "mode 1 ann:@gate:8080"},
    };
    for (const auto& [change, expected] : cases) {
        ProxySettings settings = kManual;
        change(settings);
        Set(settings);
        EXPECT_EQ(Get<IProxySettingsAccess>(kProxySettingsProviderClass)->OnProxySettingsChanged(&settings),
                  sOk);
        Settle();
        EXPECT_THAT(detector->log.Take(), ElementsAre(expected));
    }
    EXPECT_THAT(Traces(), Not(HasSubstr("secret")));
}

TEST_F(ProxySettingsTest, ResolvesProxiesThroughTheDetector) {
    const auto provider = Get<IProxyProvider>();
    detector->servers = {Server(u"gate", u"ann", u"secret"), Server(u"second")};
    tuva::vector_t<ProxyInfo> proxies;
    EXPECT_EQ(provider->ResolveProxy({u"site", 443}, ProxyType{9}, proxies), sOk);
    ASSERT_EQ(proxies.size(), 2);
    EXPECT_EQ(Get<IProxyAuthStore>()->StoreSucceedProxyAuth({u"site", 443}, proxies[0]), sOk);
    EXPECT_THAT(detector->log.Take(), ElementsAre("site:443 1 30000", "store ann:secret@gate:8080"));

    detector->result = tuva::eOperationTimeout;
    EXPECT_EQ(provider->ResolveProxy({u"site"}, ProxyType::HTTP, proxies), tuva::eOperationTimeout);
    EXPECT_EQ(provider->ResolveProxy({}, ProxyType::HTTP, proxies), sOk);
    Set({.useProxy = false});
    EXPECT_EQ(provider->ResolveProxy({u"site"}, ProxyType::HTTP, proxies), sOk);
    EXPECT_THAT(proxies, IsEmpty());
}

TEST_F(ProxySettingsTest, ClearsTheDetectorsCacheAtLogonAndReconnection) {
    using network_state_provider::INetworkStateEvents;
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Fire(&INetworkStateEvents::OnNetworkStateChanged, NetworkState::Connected);
    Fire(&INetworkStateEvents::OnNetworkStateChanged, NetworkState::NotConnected);
    Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionUnlock, 1);
    EXPECT_THAT(detector->log.Take(), IsEmpty());
    Fire(&INetworkStateEvents::OnNetworkStateChanged, NetworkState::Connected);
    Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionLogon, 1);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionLogon, 1);
    EXPECT_THAT(detector->log.Take(), ElementsAre("invalidate", "invalidate"));
}

TEST_F(ProxySettingsTest, StoresCredentialsEncrypted) {
    EXPECT_EQ(Get<IProxySettingsControl>()->SetProxyCredentials(u"bob", u"word"), sOk);
    EXPECT_EQ(Saved(), (ProxySettings{.userName = u"bob", .password = u"#word", .useAuth = true}));
}

TEST_F(ProxySettingsTest, DisablesTheProxyWhenTheInstallationRequestsIt) {
    Store("ProxyProvider", "NeedAdjustUseDirectConnection", true);
    EXPECT_EQ(Customized(), "mode 0 :@:0 system");
    Fire(&IStartupEvent::OnStartup, true);
    EXPECT_FALSE(Saved().useProxy);
    EXPECT_EQ(Stored<bool>("ProxyProvider", "NeedAdjustUseDirectConnection"), false);
}

TEST_F(ProxySettingsTest, LetsTheOlderFrameworksPromptWaitForTheUi) {
    ost::ProxyBlock alert;
    for (const auto& [action, stops, waits, hasDefault] : {std::tuple(0x8EE7A4AFu, false, true, true),
                                                           {1u, false, false, false},
                                                           {0x8EE7A4AFu, true, false, true}}) {
        stopping = stops;
        bool wait = false;
        Fire(&IAlertAppearanceEvent::OnAdjustAppearance, alert, ost::ActionId{action}, nullptr, wait);
        EXPECT_EQ(wait, waits);
        EXPECT_EQ(Hub<IAlertDefaultActionEvent>()
                      ->FirstAnswer(std::identity(), &IAlertDefaultActionEvent::OnTakeDefaultAction,
                                    ost::ActionId{action}, alert)
                      .has_value(),
                  hasDefault);
    }
}

// --- The upgrader -------------------------------------------------------------------------------------

struct ProxyUpgraderTest : vesp::LogicTest {
    ProxyUpgraderTest() {
        Put<IPasswordCrypt>(tuva::Make<FakePasswordCrypt>());
        defaults->services[kProxySettingsService] = tuva::any_struct_t(ProxySettings());
    }
    result_t Upgrade() {
        const auto upgrader = kProxySettingsUpgrader.create(*locator).As<tuva::ISettingsUpgrader>();
        return upgrader->Upgrade(nullptr, old.get(), defaults.get(), now.get());
    }
    ProxySettings Upgraded() {
        EXPECT_EQ(Upgrade(), sOk);
        return tuva::Cast<ProxySettings>(now->services.at(kProxySettingsService));
    }

    using Store = vesp::FakeSettingsStore;
    const InterfacePtr<Store> old = tuva::Make<Store>(), defaults = tuva::Make<Store>(),
                              now = tuva::Make<Store>();
};

TEST_F(ProxyUpgraderTest, PrefersTheRecordToTheOlderFrameworksProfile) {
    EXPECT_EQ(Upgrade(), sOk);
    EXPECT_THAT(now->services, IsEmpty());

    ost::cBLSettings product;
    ost::ProxyBlock& block = product.proxy;
    block.useProxy = block.useAuthentication = 7, block.useSystemSettings = 0;
    block.host = u"gate", block.port = 8080, block.userName = u"ann", block.password = u"#secret";
    old->profiles["PRODUCT"] = product.Clone();
    EXPECT_EQ(Upgraded(), kManual);

    old->services[u"BL.proxysettingsprovider"] =
        tuva::any_struct_t(ProxySettings{.userName = u"bob", .password = u"unreadable", .useAuth = true});
    EXPECT_EQ(Upgraded(), (ProxySettings{.userName = u"bob", .useAuth = true}));
}

TEST_F(ProxyUpgraderTest, WritesNothingOnFailure) {
    old->profiles["Product"] = ost::ProxyBlock().Clone();
    EXPECT_TRUE(Failed(Upgrade()));
    old->services[kProxySettingsService] = tuva::any_struct_t(kManual);
    now->result = tuva::eAccessDenied;
    EXPECT_EQ(Upgrade(), tuva::eAccessDenied);
    now->result = sOk;
    defaults->services.clear();
    EXPECT_TRUE(Failed(Upgrade()));
    EXPECT_THAT(now->services, IsEmpty());
}

}  // namespace
}  // namespace bl::network
