// The registry of all services: the host's own, the module's objects, and the locators that components add.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "tuva/host_services.h"
#include "tuva/module.h"
#include "tuva/storage.h"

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

    // Where the module's objects come from; null takes them away.
    void SetModule(tuva::module::GetObjectFactory* getObjectFactory);
    // Makes the storage of a component, which each class of the module has for itself.
    using StorageOf = std::function<tuva::InterfacePtr<tuva::IPersistentStorage>(tuva::ClassId)>;
    void SetStorage(StorageOf storageOf);

    tuva::result_t GetInterface(tuva::InterfaceId iid, std::uint32_t serviceKey, void** out) override;

    tuva::result_t RegisterLocator(tuva::IServiceLocator* locator) override;
    tuva::result_t UnregisterLocator(tuva::IServiceLocator* locator) override;

    tuva::result_t Collect() override { return FreeUnusedServices(); }
    // Releases the module's objects that only the host holds.
    tuva::result_t FreeUnusedServices() override;

    // Gives everything up, in the reverse order of what was added.
    void Close();

private:
    using Key = std::pair<tuva::InterfaceId, std::uint32_t>;
    struct Service {
        tuva::InterfacePtr<tuva::IObject> owner;
        void* address;
    };
    struct Registered {
        tuva::InterfacePtr<tuva::IServiceLocator> locator;
        std::shared_mutex users;  // shared by look-ups that are inside
    };

    tuva::result_t FindModuleObject(tuva::ClassId clsid, tuva::InterfaceId iid, void** out);
    tuva::result_t CreateModuleObject(tuva::ClassId clsid, tuva::InterfacePtr<tuva::IObject>& object);

    std::mutex mutex_;
    std::map<Key, Service> services_;
    std::map<tuva::ClassId, tuva::InterfacePtr<tuva::IObject>> moduleObjects_;
    std::vector<std::shared_ptr<Registered>> locators_;
    tuva::module::GetObjectFactory* getObjectFactory_ = nullptr;
    StorageOf storageOf_;
};

}  // namespace host
