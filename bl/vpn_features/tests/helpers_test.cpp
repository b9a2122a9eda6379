#include "bl/vpn_features/helpers.h"

#include "testing/product_settings_test.h"

namespace vesp {
namespace {

using VpnHelpersTest = LogicTest;

TEST_F(VpnHelpersTest, ANamedLocatorChangesTheTracerAlone) {
    const auto named = CreateNamedTracerLocator(*locator, "saver");
    TUVA_TRACE(tuva::Get<tuva::ITracer>(*named).get(), 700) << "saved";
    EXPECT_EQ(tracer->lines().back(), "saver\tsaved");
    EXPECT_EQ(tuva::Get<tuva::ITimer>(*named), timer);
    EXPECT_FALSE(tuva::TryGet<tuva::ITracer>(*named, 1));
    EXPECT_EQ(named->GetInterface(tuva::ITracer::kIid, 0, nullptr), tuva::eInvalidArgument);

    tuva::InterfacePtr<tuva::IServiceLocator> same;
    EXPECT_EQ(named->QueryInterface(tuva::InterfaceId{0x84B5BC07}, same.PutVoid()), tuva::sOk);
    EXPECT_EQ(same, named);
}

TEST_F(VpnHelpersTest, TheZivaIdIsTheInstallations) {
    EXPECT_EQ(GetZivaId(environment.get(), "0"), "0");
    environment->Set(u"ZivaId", u"4711");
    EXPECT_EQ(GetZivaId(environment.get(), "0"), "4711");
}

TEST_F(VpnHelpersTest, SettingsNeedTheServiceManager) {
    ProductSettings settings;
    EXPECT_EQ(GetSettings(*locator, settings), tuva::eInterfaceNotSupported);
    EXPECT_EQ(UpdateProductSettings(*locator, [](auto&) {}), tuva::eInterfaceNotSupported);
}

TEST_F(ProductSettingsTest, AreTheStoredOnesOrTheDefaults) {
    ProductSettings settings{.autoRun = false};
    EXPECT_EQ(GetSettings(*locator, settings), tuva::sOk);
    EXPECT_TRUE(settings.autoRun);
    Change([](auto& stored) { stored.killSwitchEnabled = true; });
    EXPECT_EQ(GetSettings(*locator, settings), tuva::sOk);

    LoseSettings();
    EXPECT_EQ(GetSettings(*locator, settings), tuva::eNotFound);
    EXPECT_TRUE(settings.killSwitchEnabled);
    EXPECT_THROW(Settings(), tuva::CheckResultFailedException);
}

TEST_F(ProductSettingsTest, ARecordOfAnotherTypeIsNotChanged) {
    services->Define({u"other", tuva::ClassId{2}, tuva::any_struct_t(LocationSettings())});
    EXPECT_EQ(
        tuva::ModifyServiceSettings<ProductSettings>(*services, tuva::ClassId{2}, [](auto&) { FAIL(); }),
        tuva::eWrongServiceSettings);
}

}  // namespace
}  // namespace vesp
