#include "bl/partner/base_product_events.h"
#include "bl/partner/hux_customization.h"
#include "bl/system/install_marker.h"
#include "suite_fixture.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/services.h"
#include "winapi/sync.h"

namespace bl::partner {
namespace {

using namespace host::partner;
using namespace product_platform;
using testing::ElementsAre;
using vx_product::InstallState;

struct Listener final : tuva::Implements<ICompatibleBaseProductControllerEvents, IHuxVespCustomization> {
    tuva::result_t OnInstallationStateChanged(InstallState state) override {
        return states.push_back(state), tuva::sOk;
    }
    tuva::result_t Customize(std::string_view localization, const BaseProductInfo& info) override {
        return customized.append(localization).append(":" + info.productType + " "), tuva::eUnexpected;
    }
    std::vector<InstallState> states;
    std::string customized;
};

struct BaseProductTest : SuiteFixture {
    tuva::InterfacePtr<ICompatibleBaseProductController> Controller() {
        return Get<ICompatibleBaseProductController>();
    }
    void SetOwnValue(std::u16string_view name, std::u16string_view value) {
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", name, value);
    }

    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
    BaseProductInfo info;
};

TEST_F(BaseProductTest, QueriesNothingWithoutAnInstalledProduct) {
    Start();
    Settle();
    bool completed = true;
    EXPECT_EQ(Controller()->GetInfo(info), tuva::eNotFound);
    EXPECT_EQ(Controller()->IsInstallationCompleted(completed), tuva::sFalse);
    EXPECT_TRUE(completed);
    EXPECT_EQ(Controller()->IsServiceRunning(), tuva::sFalse);
    EXPECT_EQ(Controller()->ForceReinit(), tuva::sOk);
    EXPECT_EQ(machine.modules().Loads(u"msi.dll"), 0);
    EXPECT_EQ(machine.Calls("_beginthreadex"), 0);
}

TEST_F(BaseProductTest, DescribesTheInstalledProductWithTheLowestId) {
    Install(id::Velto);
    Install(id::Hux);
    SetProductValue(id::Hux, u"Localization", u"de");
    ASSERT_EQ(Controller()->GetInfo(info), tuva::sOk);
    EXPECT_THAT(info, testing::FieldsAre("hux", "de", u"C:\\Program Files\\NorvaneLab\\Hux",
                                         "{3D9A6E15-C472-4B8F-A05D-E81F27C6B943}", u"Hux"));
    Remove(id::Hux);
    SetProductValue(id::Velto, u"ProductType", u"hux");  // any supported type is accepted, whatever the ID
    ASSERT_EQ(Controller()->GetInfo(info), tuva::sOk);
    EXPECT_TRUE(info.info5 == u"Velto");
}

TEST_F(BaseProductTest, RejectsOldUnfinishedOrUnwillingProducts) {
    const std::u16string marker = u"HKLM\\Software\\NorvaneLab\\" +
                                  std::u16string(GetInstallMarkerKeyName("DovhuxInstallRebootPending"));
    const auto theirs = [](auto name, auto value) { return [=] { SetProductValue(id::Hux, name, value); }; };
    const std::pair<std::function<void()>, result_t> cases[] = {
        {[] { SetProductVersion(id::Hux, u"19.0"); }, tuva::sOk},
        {[] { SetProductVersion(id::Hux, u"18.9"); }, tuva::eNotFound},
        {theirs(u"ProductType", u"dov"), tuva::eNotFound},
        {theirs(u"InstallResult", u"1"), tuva::eNotFound},
        {theirs(u"IsVespAvailable", u""), tuva::sOk},
        {theirs(u"IsVespAvailable", u"0"), tuva::eNotSupported},
        {[&] { machine.registry().Create(marker); }, tuva::eNotFound},
        {[&] { SetOwnValue(u"IsIntegrationWithBaseProductSupported", u"0"); }, tuva::eNotSupported},
        {[] { winapi::GlobalAddAtomW(u"NorvaneInstallRebootAtom"); }, tuva::eNotFound},
        {[&] { machine.Reboot(); }, tuva::eNotSupported},
    };
    for (const auto& test : cases) {
        Install();
        Settle();
        machine.registry().Delete(marker);
        test.first();
        EXPECT_EQ(Controller()->GetInfo(info), test.second) << &test - cases;
    }
}

TEST_F(BaseProductTest, StartsTheServiceOfAFinishedInstallation) {
    Install();
    EXPECT_EQ(Controller()->IsServiceRunning(), tuva::sOk);
    suite.Stop();
    EXPECT_EQ(Controller()->IsServiceRunning(), tuva::sFalse);

    SetProductValue(id::Hux, u"InstallResult", u"1");
    EXPECT_EQ(Controller()->StartProduct(), tuva::eNotReady);
    SetProductValue(id::Hux, u"InstallResult", u"0");
    machine.Fail("StartServiceW", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_TRUE(Failed(Controller()->StartProduct()));
    EXPECT_FALSE(suite.IsRunning());

    machine.clock().RunThrough([&] { EXPECT_EQ(Controller()->StartProduct(), tuva::sOk); });
    EXPECT_TRUE(suite.IsRunning());
}

TEST_F(BaseProductTest, AnnouncesSupportedProductsEvenWhenTheyCannotBeRead) {
    Subscribe<ICompatibleBaseProductControllerEvents>(listener.get());
    Install(id::Marlo);
    machine.Fail("MsiEnumRelatedProductsW", {.error = winapi::ERROR_ACCESS_DENIED});
    Install();
    EXPECT_EQ(Controller()->GetInfo(info), tuva::sOk);
    Remove();
    EXPECT_THAT(listener->states, ElementsAre(InstallState::Installed, InstallState::NotInstalled));
    EXPECT_FALSE(machine.modules().IsLoaded(PathOf(u"product_info.dll")));
}

TEST_F(BaseProductTest, AppliesTheCustomizationWhenABaseProductIsFoundOrRemoved) {
    Put<IHuxVespCustomization>(listener);
    SetOwnValue(u"Localization", u"fr");
    Install();
    EXPECT_EQ(Controller()->GetInfo(info), tuva::sOk);  // calls itself through the customization
    Remove();
    EXPECT_EQ(listener->customized, "fr:hux fr: ");
}

}  // namespace
}  // namespace bl::partner
