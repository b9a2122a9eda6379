#include "bl/core/package.h"
#include "bl/vpn_features/product_settings.h"
#include "testing/logic_test.h"
#include "tuva/host/upgrade.h"

namespace bl::vpn_features {

extern const product_platform::ServiceObject kSettingsUpgrader;

namespace {

using namespace tuva;
using namespace vesp;

// Contains only the settings of the product's service.
struct FakeStore final : Implements<ISettingsStore> {
    result_t GetServiceSettings(ClassId service, any_struct_t& answer) override {
        if (service != ProductSettingsClsid || Failed(result)) return result;
        return answer = settings, sOk;
    }
    result_t SetServiceSettings(ClassId, anydescrptr_t changed) override {
        return settings = any_struct_t(changed), sOk;
    }
    result_t GetServiceNames(vector_t<string16_t>&) override { return eNotImplemented; }
    result_t GetServiceSettingsByName(std::u16string_view, any_struct_t&) override { return eNotImplemented; }
    result_t SetServiceSettingsByName(std::u16string_view, anydescrptr_t) override { return eNotImplemented; }

    any_struct_t settings;
    result_t result = sOk;
};

struct SettingsUpgraderTest : vesp::LogicTest {
    result_t Upgrade() {
        const auto upgrader = kSettingsUpgrader.create(*locator).As<ISettingsUpgrader>();
        return upgrader->Upgrade(nullptr, old.get(), nullptr, now.get());
    }
    const InterfacePtr<FakeStore> old = Make<FakeStore>(), now = Make<FakeStore>();
};

TEST_F(SettingsUpgraderTest, KeepsAndCorrectsTheOldSettings) {
    const struct {
        const char* server;
        ProtocolChoice protocol, upgraded;
    } cases[] = {{"", ProtocolChoice::Hydra, ProtocolChoice::Auto},
                 {"1.1.1.1", ProtocolChoice::WireGuard, ProtocolChoice::WireGuard}};
    for (const auto& [server, protocol, upgraded] : cases) {
        ProductSettings settings;
        settings.dozadIdorederiz.knownNetworks.push_back({.ssid = u"Home"});
        settings.userDnsServer = server;
        settings.userDnsServerEnabled = true;
        settings.protocol = protocol;
        old->settings = any_struct_t(settings);
        EXPECT_EQ(Upgrade(), sOk);
        const auto& result = Cast<ProductSettings>(now->settings);
        EXPECT_EQ(result.userDnsServerEnabled, !settings.userDnsServer.empty());
        EXPECT_EQ(result.protocol, upgraded);
        EXPECT_EQ(result.dozadIdorederiz.knownNetworks[0].ssid, u"Home");
    }
}

TEST_F(SettingsUpgraderTest, WritesNothingWithoutValidOldSettings) {
    old->result = eNotFound;
    EXPECT_EQ(Upgrade(), sOk);
    old->result = eAccessDenied;
    EXPECT_EQ(Upgrade(), eExceptionHasNoResultCode);
    old->result = sOk;
    old->settings = any_struct_t(LocationSettings());
    EXPECT_EQ(Upgrade(), eExceptionHasNoResultCode);
    EXPECT_FALSE(now->settings);
}

}  // namespace
}  // namespace bl::vpn_features
