// The services of the host, one line each.
#include "agreements.h"
#include "host/framework/allocator.h"
#include "host/framework/documents.h"
#include "host/framework/localizer.h"
#include "host/framework/meta_info.h"
#include "host/framework/process_provider.h"
#include "host/framework/registry_storage.h"
#include "host/framework/serializer.h"
#include "host/process/host.h"
#include "host/vpn/vpn_client.h"
#include "installation.h"
#include "records.h"

namespace host {
namespace {

using tuva::Make;

constexpr tuva::ClassId kHostArea{1};              // the storage of the host's own values
constexpr tuva::ClassId kProductArea{0x39B33E28};  // of those who ask the host's locator itself

tuva::string16_t DataFile(std::u16string_view name) {
    return tuva::string16_t(kDataFolder).append(u"\\").append(name);
}

}  // namespace

void Host::AddServices(const HostOptions& options) {
    const auto storageOf = [this](tuva::ClassId component) {
        tuva::InterfacePtr<tuva::IPersistentStorage> storage;
        std::ignore = storages->Open(component, storage);
        return storage;
    };
    const auto own = storageOf(kHostArea), product = storageOf(kProductArea);
    if (!own || !product) throw std::runtime_error("the stored settings can't be opened");
    const auto metaInfo = Make<MetaInfoProvider>(KnownRecords());
    const auto serializer = Make<Serializer>(metaInfo);
    const auto tracesEnabled = Make<Events<tuva::IHostTracesEnabledEvent>>();
    const auto tellOfTraces = [tracesEnabled] {
        tracesEnabled->Fire(&tuva::IHostTracesEnabledEvent::OnTracesEnabled);
    };

    ServiceLocator& all = *locator;
    all.SetStorage(storageOf);
    all.Add(product);
    all.Add<tuva::IServiceLocatorRegistry>(locator);
    all.Add<tuva::IGarbageCollector>(locator);
    all.Add<tuva::IUnusedServiceCollector>(locator);
    all.Add<tuva::INumberedValueStore>(values =
                                           Make<NumberedValueStore>(DataFile(u"values.dat"), tracer.get()));

    all.AddAll(Make<Allocator>());
    all.AddAll(tracer);
    all.AddAll(tracesEnabled);
    all.AddAll(Make<TraceControl>(tracer, tellOfTraces));
    all.AddAll(environment);
    all.AddAll(pools);
    all.AddAll(timer);
    all.AddAll(metaInfo);
    all.AddAll(serializer);
    all.AddAll(Make<GlobalRegistry>());
    all.AddAll(Make<XmlStorageFactory>());
    all.AddAll(Make<JsonStorageFactory>());
    all.AddAll(Make<RegistryStorageFactory>());
    all.AddAll(Make<RegistryChangeNotifier>());
    all.AddAll(Make<UpdatableSettingsSource>(DataFile(u"settings.xml")));
    all.AddAll(services = Make<ServiceManager>(own, serializer));
    all.AddAll(systemInfo = Make<SystemInfoProvider>(*own));
    all.AddAll(power = Make<Events<tuva::ISystemPowerEvents>>());
    all.AddAll(sessions = Make<Events<tuva::ISessionChangeEvent>>());
    all.AddAll(Make<ProcessProvider>());
    all.AddAll(serviceControl = Make<ServiceControl>(kServiceName, options.onStopRequest));
    all.AddAll(Make<CultureConverter>());
    all.AddAll(Make<LocalizerFactory>(kTextsFolder));
    all.AddAll(vpn = Make<VpnClient>(*timer, *pools));
    AddAgreementsStandIn(all, *own);

    framework = std::make_unique<OstrelFramework>(OstrelOptions{locator.get(), DataFile(u"profiles.dat")});
    framework->AddServices(all);
}

}  // namespace host
