#include "host/host.h"

#include <stdexcept>

#include "agreements.h"
#include "bl/core/lifecycle.h"
#include "host/allocator.h"
#include "host/documents.h"
#include "host/localizer.h"
#include "host/meta_info.h"
#include "host/registry_storage.h"
#include "host/serializer.h"
#include "host/thread_pool.h"
#include "installation.h"
#include "ostrel/services.h"
#include "records.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/modules.h"

namespace host {
namespace {

using tuva::ClassId;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr ClassId kProductService{0x39B33E28};
constexpr ClassId kHostSettings{1};  // the area of the host's own values

class RootProvider final : public tuva::Implements<ost::IOstrelRootProvider> {
public:
    explicit RootProvider(ost::Root& root) : root_(root) {}
    result_t GetRoot(ost::Root*& root) override { return root = &root_, tuva::sOk; }

private:
    ost::Root& root_;
};

class TaskManagerProvider final : public tuva::Implements<ost::IOstrelTaskManagerProvider> {
public:
    explicit TaskManagerProvider(ost::ITaskManager& taskManager) : taskManager_(taskManager) {}
    result_t GetTaskManager(ost::ITaskManager*& taskManager) override {
        return taskManager = &taskManager_, tuva::sOk;
    }

private:
    ost::ITaskManager& taskManager_;
};

void Require(bool success, const std::string& step) {
    if (!success) throw std::runtime_error(step);
}
void Require(result_t result, const std::string& step) {
    Require(tuva::Succeeded(result), step + ": " + std::string(tuva::GetResultCodeText(result)));
}

}  // namespace

Host::Host(const Module& module, const HostOptions& options)
    : tracer(tuva::Make<Tracer>(options.traceFile, options.traceFile.empty() ? 0 : options.traceLevel)),
      locator(tuva::Make<ServiceLocator>()),
      environment(tuva::Make<Environment>(kEnvironmentKey)),
      timer(tuva::Make<Timer>()),
      storages(std::make_unique<PersistentStorages>(tuva::string16_t(kDataFolder) + u"\\Storage", tracer)),
      module_(module) {
    tuva::InstallModuleTracer(tracer);
    winapi::Machine::Current().modules().SetSelf(tuva::string16_t(kProductFolder) + u"\\bl_vesp.dll");
    Install();
    AddServices();
}

Host::~Host() {
    try {
        Stop();
    } catch (const std::exception& error) {
        TUVA_TRACE(tracer.get(), 300) << "The stop failed: " << error.what();
    }
    framework.reset();
    locator->Close();
    tuva::InstallModuleTracer(nullptr);
}

// Serves an object under each of its interfaces.
template <class... Interfaces, class T>
void Serve(ServiceLocator& locator, const InterfacePtr<T>& object) {
    (locator.Add<Interfaces>(object), ...);
}

void Host::AddServices() {
    const auto storageOf = [this](ClassId component) {
        InterfacePtr<tuva::IPersistentStorage> storage;
        std::ignore = storages->Open(component, storage);
        return storage;
    };
    const auto own = storageOf(kHostSettings);
    Require(own != nullptr, "the host's settings can't be opened");

    const auto metaInfo = tuva::Make<MetaInfoProvider>(KnownRecords());
    const auto serializer = tuva::Make<Serializer>(metaInfo);
    services = tuva::Make<ServiceManager>(own, serializer);
    systemInfo = tuva::Make<SystemInfoProvider>(*own);
    power = tuva::Make<Events<tuva::ISystemPowerEvents>>();
    sessions = tuva::Make<Events<tuva::ISessionChangeEvent>>();
    const auto tracesEnabled = tuva::Make<Events<tuva::IHostTracesEnabledEvent>>();

    ServiceLocator& all = *locator;
    all.SetStorage(storageOf);
    all.Add<tuva::IAllocator>(tuva::Make<Allocator>());
    all.Add<tuva::ITracer>(tracer);
    all.Add<tuva::IEnvironment>(environment);
    all.Add<tuva::IThreadPoolFactory>(tuva::Make<ThreadPoolFactory>());
    all.Add<tuva::ITimer>(timer);
    all.Add<tuva::IServiceLocatorRegistry>(locator);
    all.Add<tuva::IGarbageCollector>(locator);
    all.Add<tuva::IUnusedServiceCollector>(locator);
    Serve<tuva::IMetaInfoProvider, tuva::IMetaInfoProviderEx, tuva::IMetaInfoProviderRegistry>(all, metaInfo);
    Serve<tuva::IBinarySerializer, tuva::ISerializerFactory, tuva::IStructureSerializerFactory,
          tuva::IStorageSerializer2, tuva::IStructureXmlSerializer>(all, serializer);
    Serve<tuva::IXmlStorageFactory, tuva::IXmlStorageFactory2>(all, tuva::Make<XmlStorageFactory>());
    Serve<tuva::IJsonStorageFactory, tuva::IJsonStorageFactory2>(all, tuva::Make<JsonStorageFactory>());
    Serve<tuva::IRegistryStorageFactory, tuva::IRegistryPathAccess>(all,
                                                                    tuva::Make<RegistryStorageFactory>());
    all.Add<tuva::IGlobalRegistry>(tuva::Make<GlobalRegistry>());
    all.Add<tuva::IUpdatableSettingsSource>(
        tuva::Make<UpdatableSettingsSource>(tuva::string16_t(kDataFolder) + u"\\settings.xml"));
    all.Add<tuva::INumberedValueStore>(
        tuva::Make<NumberedValueStore>(tuva::string16_t(kDataFolder) + u"\\values.dat", tracer.get()));
    all.Add<tuva::IServiceManager>(services);
    all.Add<tuva::ISettingsChangedSubscription>(services);
    all.Add<tuva::IServiceSettingsSubscription>(services);
    all.Add<tuva::ISystemInfoProvider>(systemInfo);
    all.Add<tuva::ISystemPowerSubscription>(power);
    all.Add<tuva::ISessionChangeEventSubscription>(sessions);
    all.Add<tuva::IHostTracesEnabledSubscription>(tracesEnabled);
    all.Add<tuva::IServiceControl>(tuva::Make<ServiceControl>(kServiceName));
    all.Add<tuva::ITraceControl>(tuva::Make<TraceControl>(
        tracer, [tracesEnabled] { tracesEnabled->Fire(&tuva::IHostTracesEnabledEvent::OnTracesEnabled); }));
    all.Add<tuva::IRegistryChangeNotifier>(tuva::Make<RegistryChangeNotifier>());
    all.Add<tuva::ICultureConverter>(tuva::Make<CultureConverter>());
    all.Add<tuva::ILocalizerFactory>(tuva::Make<LocalizerFactory>(kTextsFolder));

    framework = std::make_unique<OstrelFramework>(
        OstrelOptions{locator.get(), tuva::string16_t(kDataFolder) + u"\\profiles.dat"});
    all.Add<ost::IOstrelRootProvider>(tuva::Make<RootProvider>(framework->root()));
    all.Add<ost::IOstrelTaskManagerProvider>(tuva::Make<TaskManagerProvider>(framework->taskManager()));
    all.SetModule(module_.getObjectFactory);
    AddAgreementsStandIn(all, *own);

    winapi::Machine::Current().accounts().OnSessionChange([this](winapi::DWORD code, winapi::DWORD session) {
        sessions->Fire(&tuva::ISessionChangeEvent::OnSessionChange, static_cast<std::uint8_t>(code), session);
    });
}

void Host::Start() {
    ost::error_t loaded = ost::sOk;
    module_.main(&framework->root(), ost::kLoadPlugin, loaded);
    loaded_ = true;
    Require(Succeeded(loaded), "the module refused to load");

    const auto core = tuva::TryGet<product_platform::IBlCoreService>(*locator);
    Require(core != nullptr, "the module has no product service");
    running_ = true;
    Require(core->Init(&framework->taskManager()), "the product's core did not start");
    const ost::error_t started = framework->StartProduct(this);
    Require(ost_tuva::OstrelErrorToTuvaResult(started), "the product did not start");
}

void Host::Stop() {
    if (!loaded_) return;
    framework->StopProduct();
    if (running_) {
        // Without the older framework's product object nobody has told the core.
        if (const auto core = tuva::TryGet<product_platform::IBlCoreService>(*locator)) core->DestroyLogic();
    }
    running_ = false;
    std::ignore = locator->FreeUnusedServices();
    ost::error_t unloaded = ost::sOk;
    module_.main(&framework->root(), ost::kUnloadPlugin, unloaded);
    loaded_ = false;
    Require(module_.canUnload() == tuva::sOk, "objects of the module are left after the stop");
}

}  // namespace host
