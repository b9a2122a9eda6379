#include "bl/vpn_features/product_facts.h"

#include "bl/features/feature_flags.h"
#include "bl/notifications/notification_settings.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/system_user_id.h"
#include "bl/vpn/kill_switch.h"
#include "testing/product_settings_test.h"
#include "tuva/windows/token.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kProductFactsProvider;

namespace {

using namespace product_platform;
using namespace vesp;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using tuva::result_t;
using tuva::sOk;

struct Surroundings final
    : tuva::Implements<IFeatureFlags, ISystemUserIdProvider, IVpnTrafficLeakPreventionSettings,
                       INotificationSettings, pp::IUiSessionsProvider> {
    result_t IsFeatureEnabled(std::string_view name) override {
        EXPECT_EQ(name, "vesp.bl.IsWireGuardCompatibilitySplitTunneling");
        return flag;
    }
    result_t IsEnabled() override { return killSwitch; }
    result_t GetAccessor(tuva::InterfacePtr<INotificationSettingsAccessor>&) override {
        return tuva::eNotFound;
    }
    result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& all) override { return all = sessions, sOk; }
    result_t GetSystemUserId(std::string_view, std::uint16_t& id) override { return id = 7, sOk; }

    result_t GetFeatureValue(std::string_view, tuva::string8_t&) override { return tuva::eNotImplemented; }
    result_t SetEnabled(bool) override { return tuva::eNotImplemented; }

    result_t flag = tuva::sFalse, killSwitch = sOk;
    tuva::vector_t<UiSessionInfo> sessions;
};

struct ProductFactsTest : ProductSettingsTest {
    ProductFactsTest() {
        Put<IFeatureFlags>(around);
        Put<ISystemUserIdProvider>(around);
        Put<IVpnTrafficLeakPreventionSettings>(around);
        Put<INotificationSettings>(around);
        Put<pp::IUiSessionsProvider>(around);
        Register(kProductFactsProvider);
    }
    ProductFacts Facts() {
        ProductFacts facts;
        EXPECT_EQ(Get<IProductFactsProvider>()->GetProductFacts(facts), sOk);
        EXPECT_EQ(facts.CommonFacts.size(), 12);
        return facts;
    }
    // "name: value"
    static std::vector<std::string> Lines(const tuva::vector_t<ProductFact>& facts) {
        std::vector<std::string> lines;
        for (const ProductFact& fact : facts)
            lines.push_back(std::string(fact.Name) + ": " + std::string(fact.Value));
        return lines;
    }
    std::vector<std::string> Lines() { return Lines(Facts().CommonFacts); }

    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
};

TEST_F(ProductFactsTest, ReportsModesAndRoughCounts) {
    Change([](ProductSettings& settings) {
        settings.protocol = ProtocolChoice::WireGuard;
        settings.splitTunnelingEnabled = true;
        settings.splitTunnelingExcludedApps.resize(5);
        settings.dozadIdorederiz.enabled = true;
        settings.dozadIdorederiz.knownNetworks.resize(6);
        settings.dozadIdorederiz.newNetworkRule = {.enabled = true, .action = VpnAutoConnectAction::Ask};
    });
    EXPECT_THAT(Lines(), IsSupersetOf({"VPN protocol: WireGuard", "Vudod Oreriruziz: Enabled",
                                       "Vudod Oreriruziz Mode: Propose enable VPN",
                                       "Vudod Oreriruziz well-known networks count: 5+",
                                       "Split-Tunneling: Disabled", "Split-Tunneling mode: Disabled",
                                       "Split-Tunneling applications count: Disabled"}));
    around->flag = sOk;
    EXPECT_THAT(Lines(), IsSupersetOf({"Split-Tunneling: Enabled",
                                       "Split-Tunneling mode: Do not enable VPN for selected apps",
                                       "Split-Tunneling applications count: 5-10"}));
    Change([](ProductSettings& settings) {
        settings.protocol = ProtocolChoice::OpenVpn;
        settings.splitTunnelingMode = SplitTunnelingMode::OnlyIncluded;
        settings.splitTunnelingIncludedApps.resize(11);
    });
    EXPECT_THAT(Lines(), IsSupersetOf({"VPN protocol: Unknown", "Split-Tunneling applications count: 11+"}));
}

TEST_F(ProductFactsTest, ReportsFactsForEachUser) {
    const std::string sid = machine.accounts().Find(u"User")->sid;
    const std::u16string key = u"HKU\\" + std::u16string(sid.begin(), sid.end()) +
                               u"\\Software\\NorvaneLab\\QMX21.26\\ThemeSettings";
    machine.registry().SetText(key, u"CurrentTheme", u"Dark");
    around->sessions = {{.uiProcessId = machine.processes().Add({.path = u"C:\\ui.exe", .session = 1}),
                         .userSid = "S-1-5-21-1"}};
    const auto user = [&] {
        const ProductFacts facts = Facts();
        tuva::Check(facts.PerUserFacts.size() == 1);
        EXPECT_EQ(facts.PerUserFacts[0].SystemUserId, 7);
        return Lines(facts.PerUserFacts[0].Facts);
    };
    EXPECT_THAT(user(), ElementsAre("AllowPromoMaterials: Unknown", "Theme: DefaultDark"));
    machine.registry().SetText(key, u"Theme", u"Light");
    EXPECT_THAT(user(), ElementsAre("AllowPromoMaterials: Unknown", "Theme: Light"));
    tuva::windows::AccessToken token;
    EXPECT_EQ(OpenCurrentThreadToken(token), tuva::eNotFound)
        << "the thread must stop impersonating the user";
}

TEST_F(ProductFactsTest, ReportsFailedValuesAsUnknown) {
    around->killSwitch = tuva::eNotReady;
    around->sessions = {{.uiProcessId = 0xDEAD, .guiId = UiSessionId{5}, .userSid = "S-1-5-21-1"}};
    LoseSettings();
    const ProductFacts facts = Facts();
    for (const ProductFact& fact : facts.CommonFacts) EXPECT_EQ(fact.Value, "Unknown") << fact.Name;
    EXPECT_THAT(facts.PerUserFacts, IsEmpty());
    EXPECT_THAT(Traces(), HasSubstr("Exception in ui session 5"));
}

}  // namespace
}  // namespace bl::vpn_features
