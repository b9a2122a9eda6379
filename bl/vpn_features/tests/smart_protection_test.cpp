#include "bl/vpn_features/smart_protection.h"

#include "bl/core/init_mode.h"
#include "testing/fake_agreements.h"
#include "testing/product_settings_test.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kDozadIdorederizAgreementStateProvider;

namespace {

using namespace product_platform;
using namespace vesp;
using tuva::sFalse;
using tuva::sOk;

constexpr char kForcedOff[] = "ScenarioDozadIdorederizForcedOffActivated";

struct SmartProtectionTest : ProductSettingsTest {
    SmartProtectionTest() {
        Put<agreements::IAgreementsService>(agreements);
        Register(kDozadIdorederizAgreementStateProvider);
        environment->Set(u"UseGDPR", u"1");
        agreements->Answer("DozadIdorederiz", false);
        Change([](auto& settings) { settings.dozadIdorederiz.enabled = true; });
    }
    void Install() { Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Upgrade); }
    bool IsOn() { return Settings().dozadIdorederiz.enabled; }
    tuva::InterfacePtr<IDozadIdorederizAgreementStateProvider> State() {
        return Get<IDozadIdorederizAgreementStateProvider>();
    }

    const tuva::InterfacePtr<FakeAgreements> agreements = tuva::Make<FakeAgreements>("Eula");
};

TEST_F(SmartProtectionTest, SwitchesProtectionOffUntilTheAgreementIsAccepted) {
    Install();
    EXPECT_FALSE(IsOn());
    Restart();
    EXPECT_EQ(State()->IsForcedOffScenarioActivated(), sOk);
    Change([](auto& settings) { settings.killSwitchEnabled = true; });
    EXPECT_EQ(State()->SetAgreementAccepted(true), sOk);
    EXPECT_TRUE(IsOn());
    EXPECT_TRUE(Settings().killSwitchEnabled);
    EXPECT_EQ(State()->IsAgreementAccepted(), sOk);
    EXPECT_EQ(State()->IsForcedOffScenarioActivated(), sFalse);
    Install();
    EXPECT_TRUE(IsOn());

    EXPECT_EQ(State()->SetAgreementAccepted(false), sOk);
    EXPECT_TRUE(IsOn());
    Install();
    EXPECT_EQ(State()->SetAgreementAccepted(false), sOk);
    EXPECT_EQ(State()->IsForcedOffScenarioActivated(), sFalse);
    EXPECT_EQ(State()->SetAgreementAccepted(true), sOk);
    EXPECT_FALSE(IsOn());
}

TEST_F(SmartProtectionTest, KeepsProtectionOnIfNoAgreementIsRequired) {
    for (const char16_t* gdpr : {u"0", u""}) {
        environment->Set(u"UseGDPR", gdpr);
        Install();
        EXPECT_TRUE(IsOn());
    }
}

TEST_F(SmartProtectionTest, KeepsTheForcedOffStateWhenAcceptingFails) {
    Install();
    agreements->changeResult = tuva::eAccessDenied;
    EXPECT_EQ(State()->SetAgreementAccepted(true), tuva::eAccessDenied);
    agreements->changeResult = sOk;
    LoseSettings();
    EXPECT_EQ(State()->SetAgreementAccepted(true), tuva::eNotFound);
    EXPECT_EQ(State()->IsForcedOffScenarioActivated(), sOk);
    Put<tuva::IServiceManager>(services);
    EXPECT_EQ(State()->SetAgreementAccepted(true), sOk);
    EXPECT_TRUE(IsOn());
    EXPECT_EQ(Stored<bool>("", kForcedOff), false);
}

}  // namespace
}  // namespace bl::vpn_features
