// Creates the services of the frameworks. Those of a subject are created by its package.
#include "bl/module/product_service.h"
#include "bl/module/record_catalog.h"
#include "host/framework/allocator.h"
#include "host/framework/bases_storage.h"
#include "host/framework/data_protector.h"
#include "host/framework/documents.h"
#include "host/framework/localizer.h"
#include "host/framework/meta_info.h"
#include "host/framework/packed_io.h"
#include "host/framework/process_provider.h"
#include "host/framework/registry_storage.h"
#include "host/framework/serializer.h"
#include "host/framework/token_provider.h"
#include "host/framework/values_free_storage.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/stores.h"

namespace host {
namespace {

using tuva::Make;

tuva::string16_t DataFile(std::u16string_view name) {
    return tuva::string16_t(PathIn(kDataFolder, name));
}

// Holds no object of the module, because that would prevent unloading.
class ModuleRecords final : public tuva::Implements<tuva::IMetaInfoProviderEx> {
public:
    explicit ModuleRecords(tuva::InterfacePtr<ServiceLocator> locator) : locator_(std::move(locator)) {}

    tuva::result_t GetMetaInfo(tuva::SerId id, const tuva::SerObjDescriptor** descriptor) override {
        const auto catalog = Catalog();
        return catalog ? catalog->GetMetaInfo(id, descriptor) : tuva::eNotFound;
    }
    tuva::result_t GetTypeName(tuva::SerId id, tuva::string8_t& name) override {
        const auto catalog = Catalog();
        return catalog ? catalog->GetTypeName(id, name) : tuva::eNotFound;
    }

private:
    tuva::InterfacePtr<tuva::IMetaInfoProviderEx> Catalog() const {
        return tuva::TryGet<tuva::IMetaInfoProviderEx>(*locator_, Code(bl::module::kRecordCatalogClass));
    }

    const tuva::InterfacePtr<ServiceLocator> locator_;
};

std::vector<const tuva::SerObjDescriptor*> RecordsOf(Packages packages) {
    std::vector<const tuva::SerObjDescriptor*> records;
    for (const Package* package : packages)
        for (const auto describe : package->records) records.push_back(&describe());
    return records;
}

}  // namespace

void Host::AddServices(const HostOptions& options) {
    const auto storageOf = [this](tuva::ClassId component) {
        tuva::InterfacePtr<tuva::IPersistentStorage> opened;
        const tuva::result_t result = storages->Open(component, opened);
        if (Failed(result)) throw tuva::ResultCodeException(result, u"the stored settings can't be read");
        return opened;
    };
    storage = storageOf(kHostArea);
    const auto product = storageOf(bl::module::kProductServiceClass);
    const auto metaInfo = Make<MetaInfoProvider>(RecordsOf(packages));
    tuva::Check(metaInfo->Register(Make<ModuleRecords>(locator).get()));
    const auto serializer = Make<Serializer>(metaInfo);

    ServiceLocator& all = *locator;
    all.SetStorage(storageOf);
    all.Add(product);
    all.Add<tuva::IServiceLocatorRegistry>(locator);
    all.Add<tuva::IGarbageCollector>(locator);
    all.Add<tuva::IUnusedServiceCollector>(locator);
    all.Add<tuva::INumberedValueStore>(values = Make<NumberedValueStore>(DataFile(u"values.dat")));

    all.AddAll(Make<Allocator>());
    all.AddAll(tracer);
    all.AddAll(environment);
    all.AddAll(pools);
    all.AddAll(timer);
    all.AddAll(metaInfo);
    all.AddAll(serializer);
    all.AddAll(Make<GlobalRegistry>());
    all.AddAll(Make<BasesStorages>(environment));
    all.AddAll(Make<ValuesFreeStorageAdapterFactory>());
    all.AddAll(Make<XmlStorageFactory>());
    all.AddAll(Make<JsonStorageFactory>());
    all.AddAll(Make<PackedIOFactory>());
    all.AddAll(Make<RegistryStorageFactory>());
    all.AddAll(Make<RegistryChangeNotifier>());
    all.AddAll(Make<UpdatableSettingsSource>(DataFile(u"csprmz.xms")));
    all.AddAll(services = Make<ServiceManager>(storage, serializer));
    all.AddAll(systemInfo = Make<SystemInfoProvider>(*storage));
    all.AddAll(power = Make<Events<tuva::ISystemPowerEvents>>());
    all.AddAll(sessions = Make<Events<tuva::ISessionChangeEvent>>());
    all.AddAll(Make<ProcessProvider>());
    all.AddAll(Make<TokenProvider>());
    all.AddAll(Make<DataProtector>());
    all.AddAll(serviceControl = Make<ServiceControl>(kServiceName, options.onStopRequest));
    all.AddAll(Make<CultureConverter>());
    all.AddAll(Make<LocalizerFactory>(kTextsFolder));

    framework = std::make_unique<OstrelFramework>(OstrelOptions{locator.get(), DataFile(kProfilesName)});
    framework->AddServices(all);
}

}  // namespace host
