#include "bl/vpn_features/settings_access.h"

#include "testing/product_settings_test.h"

namespace vesp {
namespace {

using SettingsAccessTest = LogicTest;

TEST_F(SettingsAccessTest, FailsWithoutTheServiceManager) {
    ProductSettings settings;
    EXPECT_EQ(GetSettings(*locator, settings), tuva::eInterfaceNotSupported);
    EXPECT_EQ(UpdateProductSettings(*locator, [](auto&) {}), tuva::eInterfaceNotSupported);
}

TEST_F(ProductSettingsTest, ReturnsTheStoredSettingsOrTheDefaults) {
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

TEST_F(ProductSettingsTest, RefusesToModifyARecordOfAnotherType) {
    services->Define({u"other", tuva::ClassId{2}, tuva::any_struct_t(LocationSettings())});
    EXPECT_EQ(
        tuva::ModifyServiceSettings<ProductSettings>(*services, tuva::ClassId{2}, [](auto&) { FAIL(); }),
        tuva::eWrongServiceSettings);
}

}  // namespace
}  // namespace vesp
