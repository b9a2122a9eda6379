// Provides all services: the host's own, the module's objects, and those of locators that components
// register.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "tuva/host/garbage_collector.h"
#include "tuva/host/locator_registry.h"
#include "tuva/host/storage.h"
#include "tuva/module.h"
#include "tuva/service_locator.h"

namespace host {

class ServiceLocator final : public tuva::Implements<tuva::IServiceLocator, tuva::IServiceLocatorRegistry,
                                                     tuva::IGarbageCollector, tuva::IUnusedServiceCollector> {
public:
    template <class I>
    void Add(tuva::InterfacePtr<I> service, std::uint32_t key = 0) {
        void* const address = service.get();
        Add(I::kIid, key, tuva::InterfacePtr<tuva::IObject>(std::move(service)), address);
    }
    void Add(tuva::InterfaceId iid, std::uint32_t key, tuva::InterfacePtr<tuva::IObject> owner,
             void* address);

    // Adds the object for each interface that it implements, including base interfaces.
    template <class T>
    void AddAll(const tuva::InterfacePtr<T>& service) {
        AddImplemented(service.get());
    }

    // Runs `start` before other callers receive this interface. If it fails, the next request tries again.
    void SetStart(tuva::InterfaceId iid, std::function<void()> start);

    // Sets the source of the module's objects; null removes it.
    void SetModule(std::function<tuva::module::GetObjectFactory> getObjectFactory);
    // Opens a component's storage. Each class of the module has its own.
    using StorageOf = std::function<tuva::InterfacePtr<tuva::IPersistentStorage>(tuva::ClassId)>;
    void SetStorage(StorageOf storageOf);
    // Prepares the module's object of a class before other callers receive it. If it fails, the next request
    // tries again.
    using Initializer = std::function<tuva::result_t(tuva::IObject&)>;
    void SetInitializer(tuva::ClassId clsid, Initializer initializer);
    // Returns true while the initializer runs, and after its success until FreeUnusedServices frees the
    // object.
    bool IsInitialized(tuva::ClassId clsid);

    tuva::result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) override;

    tuva::result_t RegisterLocator(tuva::IServiceLocator* locator) override;
    tuva::result_t UnregisterLocator(tuva::IServiceLocator* locator) override;

    tuva::result_t Collect() override { return FreeUnusedServices(); }
    // Releases the module's objects that only this locator references.
    tuva::result_t FreeUnusedServices() override;

    // Releases the module's objects, then the host's services.
    void Close();

private:
    using Key = std::pair<tuva::InterfaceId, std::uint32_t>;
    struct Initialization;
    struct Service {
        tuva::InterfacePtr<tuva::IObject> owner;
        void* address;
        std::shared_ptr<Initialization> start = {};
    };
    struct Registered {
        tuva::InterfacePtr<tuva::IServiceLocator> locator;
        std::vector<std::thread::id> users = {};  // threads that are calling the locator
    };
    struct Initialization {
        tuva::result_t RunOnce(tuva::IObject& object);

        Initializer run;
        std::recursive_mutex running;  // the object may request itself
        std::atomic<bool> begun = false;
    };

    template <class... I>
    void AddImplemented(tuva::Implements<I...>* service) {
        (AddWithBases<I>(service), ...);
    }
    template <class I>
    void AddWithBases(I* service) {
        Add(tuva::InterfacePtr<I>(service));
        if constexpr (requires { typename I::Extends; }) AddWithBases<typename I::Extends>(service);
    }

    tuva::result_t AskRegistered(Registered& registered, tuva::InterfaceId iid, std::uint32_t serviceKey,
                                 void** out);
    Initialization* FindInitialization(tuva::ClassId clsid);
    tuva::result_t Initialize(tuva::ClassId clsid, tuva::IObject& object);
    tuva::result_t FindModuleObject(tuva::ClassId clsid, tuva::InterfaceId iid, void** out);
    tuva::result_t CreateModuleObject(tuva::ClassId clsid, tuva::InterfacePtr<tuva::IObject>& object);

    std::mutex mutex_;
    std::condition_variable lookUpEnded_;
    std::map<Key, Service> services_;
    std::map<tuva::ClassId, tuva::InterfacePtr<tuva::IObject>> moduleObjects_;
    std::map<tuva::ClassId, Initialization> initializations_;  // only grows, so pointers stay valid
    std::vector<std::shared_ptr<Registered>> locators_;
    std::function<tuva::module::GetObjectFactory> getObjectFactory_;
    StorageOf storageOf_;
};

}  // namespace host
