// A LogicTest whose host stores the user's settings and reports their changes.
//
//   Change([](auto& settings) { settings.killSwitchEnabled = true; });
#pragma once

#include "bl/vpn_features/settings_access.h"
#include "host/framework/service_manager.h"
#include "testing/logic_test.h"

namespace vesp {

// Adds a service manager over a storage in its own folder, defines the "product" service with
// default settings, and puts the manager both as the settings service and as the source of change
// events. Settings and Change look it up in the locator instead of using `services`, so
// LoseSettings affects them as it does the logics.
class ProductSettingsTest : public LogicTest {
protected:
    ProductSettingsTest() {
        services->Define({u"product", ProductSettingsClsid, tuva::any_struct_t(ProductSettings())});
        Put<tuva::IServiceManager>(services);
        Put<tuva::ISubscriptionTo<tuva::ISettingsChangedEvent>>(services);
    }
    // Logics may use `services` and its storage, which are destroyed before the base class's
    // destructor runs.
    ~ProductSettingsTest() override { Stop(); }

    ProductSettings Settings() { return GetSettingsOrThrow(*locator); }
    void Change(const std::function<void(ProductSettings&)>& change) {
        tuva::Check(UpdateProductSettings(*locator, change));
    }
    // Makes reading and changing settings return 0x8000004C.
    void LoseSettings() { Put<tuva::IServiceManager>(MakeServices()); }

private:
    tuva::InterfacePtr<host::ServiceManager> MakeServices() {
        tuva::InterfacePtr<tuva::IPersistentStorage> storage;
        tuva::Check(settingsStorages_.Open(tuva::ClassId{1}, storage));
        return tuva::Make<host::ServiceManager>(storage, tuva::Get<tuva::ISerializerFactory>(*locator));
    }

    // Declared before `services`, whose initializer opens a storage in it.
    host::PersistentStorages settingsStorages_{u"C:\\Settings", tracer};

protected:
    const tuva::InterfacePtr<host::ServiceManager> services = MakeServices();
};

}  // namespace vesp
