#include "bl/partner/bundle_info.h"

#include "bl/core/init_mode.h"
#include "bl/partner/base_product.h"
#include "bl/partner/bundle_storage.h"
#include "bl/partner/hux_facade.h"
#include "testing/logic_test.h"

namespace bl::partner {

extern const product_platform::LogicRegistryRecord kVpnBundleInfoProvider;
extern const product_platform::Package kPackage;

namespace {

using namespace product_platform;
using tuva::result_t;

struct Partner final
    : tuva::Implements<ICompatibleBaseProductController, vesp::IHuxFacadeProvider, vesp::IHuxFacade> {
    result_t IsInstallationCompleted(bool&) override { return tuva::eNotImplemented; }
    result_t IsServiceRunning() override { return tuva::eNotImplemented; }
    result_t GetInfo(BaseProductInfo& info) override { return info.productType = code, result; }
    result_t StartProduct() override { return tuva::eNotImplemented; }
    result_t ForceReinit() override { return tuva::eNotImplemented; }

    result_t GetFacade(tuva::InterfacePtr<IHuxFacade>& facade) override {
        facade = tuva::InterfacePtr<IHuxFacade>(tier ? this : nullptr);
        return tier ? tuva::sOk : tuva::eNotReady;
    }
    result_t GetTierInfo(std::uint32_t& tierId, std::uint32_t&) override { return tierId = tier, result; }
    result_t IsProtectionRunning(bool&) override { return tuva::eNotSupported; }
    result_t Navigate(std::uint32_t) override { return tuva::eNotSupported; }
    result_t GetAntiTrackingState(vesp::HuxAntiTrackingState&) override { return tuva::eNotSupported; }
    result_t GetAntiTrackingSubscriptionIface(
        tuva::InterfacePtr<vesp::IHuxAntiTrackingSubscription>&) override {
        return tuva::eNotSupported;
    }
    result_t GetAntiBannerState(vesp::HuxAntiBannerState&) override { return tuva::eNotSupported; }
    result_t GetAntiBannerSubscriptionIface(tuva::InterfacePtr<vesp::IHuxAntiBannerSubscription>&) override {
        return tuva::eNotSupported;
    }
    result_t NotifyEvent(vesp::HuxEvent) override { return tuva::eNotSupported; }

    tuva::string8_t code = "hux";
    std::uint32_t tier = 0;  // 0: not connected
    result_t result = tuva::sOk;
};

struct BundleInfoTest : vesp::LogicTest {
    BundleInfoTest() {
        Put<ICompatibleBaseProductController>(partner);
        Put<vesp::IHuxFacadeProvider>(partner);
        Register(kPackage);
        Register(kVpnBundleInfoProvider);
    }
    std::uint32_t TypeAfterInstallation() {
        Fire(&IPostInstallEvent::OnPostInstall, InstallReason::Installation);
        std::uint32_t type = 0;
        EXPECT_EQ(Get<IVpnBundleInfoProvider>()->GetBundleProductType(type), tuva::sOk);
        return type;
    }

    const tuva::InterfacePtr<Partner> partner = tuva::Make<Partner>();
};

TEST_F(BundleInfoTest, DerivesTheBundleTypeFromTheBaseProduct) {
    std::uint32_t type = 0;
    EXPECT_EQ(Get<IVpnBundleInfoProvider>()->GetBundleProductType(type), tuva::sFalse);
    EXPECT_EQ(type, kUnknownBundleType);

    const std::pair<const char*, std::uint32_t> cases[] = {
        {"hux", 1},  {"dov", 2},    {"morsk", 8},         {"velm", 8},       {"marlopc", 22},
        {"fev", 65}, {"velto", 81}, {"norvane4win", 107}, {"standalone", 0}, {"wend", kUnknownBundleType},
    };
    for (const auto& [code, expected] : cases) {
        partner->code = code;
        EXPECT_EQ(TypeAfterInstallation(), expected) << code;
        tuva::Get<IBundleStandaloneStorage>(*locator)->SetInstallationType(kUnknownBundleType);
    }
    EXPECT_THAT(Traces(), testing::HasSubstr("Unknown bundleProductType: wend"));
}

TEST_F(BundleInfoTest, StaysStandaloneWhenABaseProductIsInstalledLater) {
    partner->result = tuva::eNotSupported;
    EXPECT_EQ(TypeAfterInstallation(), kStandaloneBundleType);
    Restart();
    partner->result = tuva::sOk;
    EXPECT_EQ(TypeAfterInstallation(), kStandaloneBundleType);
}

TEST_F(BundleInfoTest, PrefersThePersistedTypeOverTheBaseProduct) {
    Store<std::uint32_t>("", "BundleProductType", 22);
    EXPECT_EQ(TypeAfterInstallation(), 22);
}

TEST_F(BundleInfoTest, AcceptsTwoTiersOfTheSuite) {
    const auto provider = Get<IVpnBundleInfoProvider>();
    for (const std::uint32_t tier : {0, 291, 290, 236}) {
        partner->tier = tier;
        EXPECT_EQ(provider->CheckHuxTier(), tier == 290 || tier == 236 ? tuva::sOk : tuva::sFalse) << tier;
    }
    partner->result = tuva::eNotReady;
    EXPECT_EQ(provider->CheckHuxTier(), tuva::sFalse);
}

}  // namespace
}  // namespace bl::partner
