// The registry of all services: the host's own, the module's objects, and the locators that components add.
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
    // Serves an object of the host under the id of interface I.
    template <class I>
    void Add(tuva::InterfacePtr<I> service, std::uint32_t key = 0) {
        void* const address = service.get();
        Add(I::kIid, key, tuva::InterfacePtr<tuva::IObject>(std::move(service)), address);
    }
    void Add(tuva::InterfaceId iid, std::uint32_t key, tuva::InterfacePtr<tuva::IObject> owner,
             void* address);

    // Serves it under every interface that it implements, and what those extend.
    template <class T>
    void AddAll(const tuva::InterfacePtr<T>& service) {
        AddImplemented(service.get());
    }

    // Runs once for the service under this id, at its first look-up, before anybody gets it from here.
    void SetStart(tuva::InterfaceId iid, std::function<void()> start);

    // Where the module's objects come from; null takes them away.
    void SetModule(std::function<tuva::module::GetObjectFactory> getObjectFactory);
    // Makes the storage of a component, which each class of the module has for itself.
    using StorageOf = std::function<tuva::InterfacePtr<tuva::IPersistentStorage>(tuva::ClassId)>;
    void SetStorage(StorageOf storageOf);
    // Runs once for a new object of this class of the module, before anybody gets it from here.
    using Initializer = std::function<tuva::result_t(tuva::IObject&)>;
    void SetInitializer(tuva::ClassId clsid, Initializer initializer);
    // False until that has begun, and when the object has been freed.
    bool IsInitialized(tuva::ClassId clsid);

    tuva::result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) override;

    tuva::result_t RegisterLocator(tuva::IServiceLocator* locator) override;
    tuva::result_t UnregisterLocator(tuva::IServiceLocator* locator) override;

    tuva::result_t Collect() override { return FreeUnusedServices(); }
    // Releases the module's objects that only the host holds.
    tuva::result_t FreeUnusedServices() override;

    // Gives everything up: the module's objects first.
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
        std::vector<std::thread::id> users = {};  // of the look-ups that are inside
    };
    struct Initialization {
        tuva::result_t RunOnce(tuva::IObject& object);

        Initializer run;
        std::recursive_mutex running;  // the object may ask for itself meanwhile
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
    std::map<tuva::ClassId, Initialization> initializations_;  // only grows
    std::vector<std::shared_ptr<Registered>> locators_;
    std::function<tuva::module::GetObjectFactory> getObjectFactory_;
    StorageOf storageOf_;
};

}  // namespace host
