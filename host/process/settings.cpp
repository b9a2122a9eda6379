// The settings records that the host keeps, one line each: Define for a service of its own, and
// DefineSettingsObject for an object of the module.
#include "bl/vpn_features/product_settings.h"
#include "host/framework/settings_object.h"
#include "host/process/host.h"
#include "host/vpn/vpn_client.h"
#include "tuva/host/traffic_dumper.h"

namespace host {
namespace {

// Of a service that is only known by its name.
ServiceDefinition Named(std::u16string_view name, tuva::any_struct_t defaults = {}) {
    return {std::u16string(name), tuva::ClassId{ost::HashName(ost::ToUtf8(name))}, std::move(defaults)};
}

}  // namespace

void Host::DefineSettings() {
    using tuva::any_struct_t;
    DefineSettingsObject(
        *locator, *services,
        {u"bl.VpnClientLogic", vesp::ProductSettingsClsid, any_struct_t(vesp::ProductSettings())},
        &vesp::IComponentSettingsInit::InitSettings, &vesp::IComponentSettings::SetSettings);
    services->Define(Named(tuva::kVpnClientService, any_struct_t(tuva::VpnClientSettings())));
    locator->SetStart(tuva::IVpnServiceClient::kIid, [this] {
        vpn->Start(Cast<tuva::VpnClientSettings>(services->GetStartSettings(tuva::kVpnClientService)));
    });
    services->Define(Named(u"UpdaterFacadeProxyFactory", any_struct_t(tuva::UpdaterFacadeSettings())));
    services->Define({u"TrafficDumper", tuva::kTrafficDumper, any_struct_t(tuva::TrafficDumperSettings())});
    services->Define(Named(u"localization_manager.LocalizationManager"));
    services->Define(Named(u"plugins.light_plugins.LightPluginFacade"));
}

}  // namespace host
