#include "bl/vpn_features/helpers.h"

#include "bl/vpn_features/product_settings.h"
#include "host/framework/service_manager.h"
#include "testing/logic_test.h"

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

TEST_F(VpnHelpersTest, SettingsAreTheStoredOnesOrTheDefaults) {
    ProductSettings settings{.autoRun = false};
    EXPECT_EQ(GetSettings(*locator, settings), tuva::eInterfaceNotSupported);

    host::PersistentStorages storages(u"C:\\Settings", tracer);
    tuva::InterfacePtr<tuva::IPersistentStorage> storage;
    ASSERT_EQ(storages.Open(tuva::ClassId{1}, storage), tuva::sOk);
    const auto services =
        tuva::Make<host::ServiceManager>(storage, tuva::Get<tuva::ISerializerFactory>(*locator));
    Put<tuva::IServiceManager>(services);
    EXPECT_EQ(GetSettings(*locator, settings), tuva::eNotFound);
    EXPECT_FALSE(settings.autoRun);

    services->Define({u"product", ProductSettingsClsid, tuva::any_struct_t(ProductSettings())});
    EXPECT_EQ(GetSettings(*locator, settings), tuva::sOk);
    EXPECT_TRUE(settings.autoRun);

    ASSERT_EQ(services->SetServiceSettings(u"product",
                                           tuva::any_struct_t(ProductSettings{.killSwitchEnabled = true})),
              tuva::sOk);
    EXPECT_EQ(GetSettings(*locator, settings), tuva::sOk);
    EXPECT_TRUE(settings.killSwitchEnabled);
}

}  // namespace
}  // namespace vesp
