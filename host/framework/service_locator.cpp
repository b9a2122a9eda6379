#include "host/framework/service_locator.h"

#include <algorithm>

#include "tuva/class_list.h"

namespace host {
namespace {

using tuva::ClassId;
using tuva::InterfaceId;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::module::IClassList;
using Module = std::function<tuva::module::GetObjectFactory>;

// Provides all services to a component of the module, and the component's own storage.
class ComponentLocator final : public tuva::Implements<tuva::IServiceLocator> {
public:
    ComponentLocator(InterfacePtr<tuva::IServiceLocator> host, ServiceLocator::StorageOf storageOf,
                     ClassId component)
        : host_(std::move(host)), storageOf_(std::move(storageOf)), component_(component) {}

    result_t GetInterface(InterfaceId iid, std::uint32_t serviceKey, void** out) override {
        if (iid != tuva::IPersistentStorage::kIid || serviceKey != 0 || !storageOf_ || !out)
            return host_->GetInterface(iid, serviceKey, out);
        *out = nullptr;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            *out = storageOf_(component_).Detach();
            return *out ? tuva::sOk : tuva::eInterfaceNotSupported;
        });
    }

private:
    const InterfacePtr<tuva::IServiceLocator> host_;
    const ServiceLocator::StorageOf storageOf_;
    const ClassId component_;
};

// Returns null on failure.
InterfacePtr<IClassList> ClassesOf(const Module& module, ServiceLocator& locator) {
    InterfacePtr<tuva::IObjectFactory> factory;
    InterfacePtr<IClassList> classes;
    if (module && tuva::Succeeded(module(&locator, tuva::module::kClassListClass, factory.Put())))
        std::ignore = factory->CreateInstance(&locator, IClassList::kIid, classes.PutVoid());
    return classes;
}

// Callers take 0x80000001 to mean that the class doesn't exist, and continue without it, even if it is a
// guard. So failures of a known class need another code.
result_t OfKnownClass(result_t result) {
    return result == tuva::eInterfaceNotSupported ? tuva::eNotInitialized : result;
}

}  // namespace

void ServiceLocator::Add(InterfaceId iid, std::uint32_t key, InterfacePtr<tuva::IObject> owner,
                         void* address) {
    std::scoped_lock lock(mutex_);
    services_[{iid, key}] = {std::move(owner), address};
}

void ServiceLocator::SetStart(InterfaceId iid, std::function<void()> start) {
    auto initialization = std::make_shared<Initialization>();
    initialization->run = [start = std::move(start)](tuva::IObject&) { return start(), tuva::sOk; };
    std::scoped_lock lock(mutex_);
    services_.at({iid, 0}).start = std::move(initialization);
}

void ServiceLocator::SetModule(std::function<tuva::module::GetObjectFactory> getObjectFactory) {
    std::scoped_lock lock(mutex_);
    getObjectFactory_ = std::move(getObjectFactory);
}

void ServiceLocator::SetStorage(StorageOf storageOf) {
    std::scoped_lock lock(mutex_);
    storageOf_ = std::move(storageOf);
}

result_t ServiceLocator::GetInterface(InterfaceId iid, std::uint32_t serviceKey, void** out) {
    if (!out) return tuva::eInvalidArgument;
    *out = nullptr;
    Module module;
    std::vector<std::shared_ptr<Registered>> locators;
    {
        std::unique_lock lock(mutex_);
        if (const auto found = services_.find({iid, serviceKey}); found != services_.end()) {
            Service service = found->second;
            lock.unlock();
            const result_t started = service.start ? service.start->RunOnce(*service.owner) : tuva::sOk;
            if (tuva::Failed(started)) return started;
            std::ignore = service.owner.Detach();
            *out = service.address;
            return tuva::sOk;
        }
        module = getObjectFactory_;
        locators = locators_;
    }
    // Hold no lock from here on, because the module calls back on the same thread.
    ClassId clsid{serviceKey};
    if (serviceKey == 0 && module) {
        const auto classes = ClassesOf(module, *this);
        if (!classes) return tuva::eNotInitialized;
        clsid = classes->GetClassServing(iid);
    }
    if (clsid != ClassId{}) {
        const result_t result = FindModuleObject(clsid, iid, out);
        if (result != tuva::eInterfaceNotSupported) return result;
    }
    for (const auto& registered : locators) {
        const result_t result = AskRegistered(*registered, iid, serviceKey, out);
        if (result != tuva::eInterfaceNotSupported) return result;
    }
    return tuva::eInterfaceNotSupported;
}

result_t ServiceLocator::AskRegistered(Registered& registered, InterfaceId iid, std::uint32_t serviceKey,
                                       void** out) {
    std::unique_lock lock(mutex_);
    auto locator = registered.locator;
    if (!locator) return tuva::eInterfaceNotSupported;
    registered.users.push_back(std::this_thread::get_id());
    lock.unlock();
    const result_t result =
        tuva::Guarded(tuva::ModuleTracer(), [&] { return locator->GetInterface(iid, serviceKey, out); });
    locator.reset();
    lock.lock();
    registered.users.erase(std::ranges::find(registered.users, std::this_thread::get_id()));
    lookUpEnded_.notify_all();
    return result;
}

void ServiceLocator::SetInitializer(ClassId clsid, Initializer initializer) {
    std::scoped_lock lock(mutex_);
    initializations_[clsid].run = std::move(initializer);
}

ServiceLocator::Initialization* ServiceLocator::FindInitialization(ClassId clsid) {
    std::scoped_lock lock(mutex_);
    const auto found = initializations_.find(clsid);
    return found == initializations_.end() ? nullptr : &found->second;
}

bool ServiceLocator::IsInitialized(ClassId clsid) {
    const Initialization* const initialization = FindInitialization(clsid);
    return initialization && initialization->begun;
}

result_t ServiceLocator::Initialize(ClassId clsid, tuva::IObject& object) {
    Initialization* const initialization = FindInitialization(clsid);
    return initialization ? initialization->RunOnce(object) : tuva::sOk;
}

result_t ServiceLocator::Initialization::RunOnce(tuva::IObject& object) {
    std::scoped_lock lock(running);
    if (begun.exchange(true)) return tuva::sOk;
    const result_t result = tuva::Guarded(tuva::ModuleTracer(), [&] { return run(object); });
    if (tuva::Failed(result)) begun = false;  // the next request tries again
    return result;
}

result_t ServiceLocator::FindModuleObject(ClassId clsid, InterfaceId iid, void** out) {
    InterfacePtr<tuva::IObject> object;
    Module module;
    {
        std::scoped_lock lock(mutex_);
        module = getObjectFactory_;
        if (const auto known = moduleObjects_.find(clsid); known != moduleObjects_.end())
            object = known->second;
    }
    if (!object) {
        const result_t result = CreateModuleObject(clsid, object);
        if (tuva::Failed(result)) return result;
        if (const auto classes = ClassesOf(module, *this); classes && classes->IsShared(clsid)) {
            const auto made = object;  // released outside the lock if another thread was faster
            std::scoped_lock lock(mutex_);
            object = moduleObjects_.try_emplace(clsid, made).first->second;
        }
    }
    if (const result_t result = Initialize(clsid, *object); tuva::Failed(result)) return OfKnownClass(result);
    return object->QueryInterface(iid, out);
}

result_t ServiceLocator::CreateModuleObject(ClassId clsid, InterfacePtr<tuva::IObject>& object) {
    Module getObjectFactory;
    StorageOf storageOf;
    {
        std::scoped_lock lock(mutex_);
        getObjectFactory = getObjectFactory_;
        storageOf = storageOf_;
    }
    if (!getObjectFactory) return tuva::eInterfaceNotSupported;
    InterfacePtr<tuva::IObjectFactory> factory;
    const result_t known = getObjectFactory(this, clsid, factory.Put());
    if (known == tuva::eNotImplemented) return tuva::eInterfaceNotSupported;
    if (tuva::Failed(known)) return OfKnownClass(known);
    const auto locator =
        tuva::Make<ComponentLocator>(InterfacePtr<tuva::IServiceLocator>(this), storageOf, clsid);
    return OfKnownClass(factory->CreateInstance(locator.get(), tuva::IObject::kIid, object.PutVoid()));
}

result_t ServiceLocator::RegisterLocator(tuva::IServiceLocator* locator) {
    if (!locator) return tuva::eInvalidArgument;
    auto registered = std::make_shared<Registered>();
    registered->locator = InterfacePtr(locator);
    std::scoped_lock lock(mutex_);
    locators_.push_back(std::move(registered));
    return tuva::sOk;
}

result_t ServiceLocator::UnregisterLocator(tuva::IServiceLocator* locator) {
    if (!locator) return tuva::eInvalidArgument;
    InterfacePtr<tuva::IServiceLocator> released;  // destroyed outside the lock
    std::unique_lock lock(mutex_);
    const auto entry =
        std::ranges::find_if(locators_, [&](const auto& other) { return other->locator.get() == locator; });
    if (entry == locators_.end()) return tuva::eNotFound;
    const std::shared_ptr<Registered> found = *entry;
    locators_.erase(entry);
    released = std::move(found->locator);
    lookUpEnded_.wait(lock, [&] {
        return std::ranges::all_of(found->users,
                                   [](auto user) { return user == std::this_thread::get_id(); });
    });
    return tuva::sOk;
}

result_t ServiceLocator::FreeUnusedServices() {
    for (bool released = true; released;) {
        std::vector<InterfacePtr<tuva::IObject>> unused;  // destroyed outside the lock
        std::scoped_lock lock(mutex_);
        std::erase_if(moduleObjects_, [&](auto& entry) {
            entry.second->AddRef();
            if (entry.second->Release() > 1) return false;
            unused.push_back(std::move(entry.second));
            if (const auto known = initializations_.find(entry.first); known != initializations_.end())
                known->second.begun = false;
            return true;
        });
        released = !unused.empty();
    }
    return tuva::sOk;
}

void ServiceLocator::Close() {
    std::map<ClassId, InterfacePtr<tuva::IObject>> objects;
    std::map<Key, Service> services;
    std::unique_lock lock(mutex_);
    objects.swap(moduleObjects_);
    getObjectFactory_ = nullptr;
    lock.unlock();
    objects.clear();  // they may still request services
    lock.lock();
    services.swap(services_);
    storageOf_ = nullptr;
}

}  // namespace host
