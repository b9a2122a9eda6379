// Registries for the serializable structures and other objects of component libraries.
#pragma once

#include <algorithm>
#include <mutex>

#include "tuva/host/global_registry.h"
#include "tuva/host/serialization.h"

namespace host {

// Objects in the order of their registration.
template <class Interface>
class Registrations {
public:
    using Object = tuva::InterfacePtr<Interface>;

    tuva::result_t Add(Interface* object) {
        if (!object) return tuva::eInvalidArgument;
        return tuva::Guarded(nullptr, [&] {
            const std::scoped_lock lock(mutex_);
            objects_.emplace_back(object);
        });
    }
    tuva::result_t Remove(Interface* object) {
        Object last;  // released outside the lock
        const std::scoped_lock lock(mutex_);
        const auto found = std::ranges::find(objects_, object, &Object::get);
        if (found == objects_.end()) return tuva::eNotFound;
        last = std::move(*found);
        objects_.erase(found);
        return tuva::sOk;
    }
    std::vector<Object> All() const {
        const std::scoped_lock lock(mutex_);
        return objects_;
    }

private:
    mutable std::mutex mutex_;
    std::vector<Object> objects_;
};

class MetaInfoProvider final : public tuva::Implements<tuva::IMetaInfoProvider, tuva::IMetaInfoProviderEx,
                                                       tuva::IMetaInfoProviderRegistry> {
public:
    // Searches `descriptors` first, then the registered providers in order.
    explicit MetaInfoProvider(std::vector<const tuva::SerObjDescriptor*> descriptors = {})
        : descriptors_(std::move(descriptors)) {}

    tuva::result_t GetMetaInfo(tuva::SerId id, const tuva::SerObjDescriptor** descriptor) override;
    tuva::result_t GetTypeName(tuva::SerId id, tuva::string8_t& name) override;

    tuva::result_t Register(tuva::IMetaInfoProviderEx* provider) override { return providers_.Add(provider); }
    tuva::result_t Unregister(tuva::IMetaInfoProviderEx* provider) override {
        return providers_.Remove(provider);
    }

private:
    const std::vector<const tuva::SerObjDescriptor*> descriptors_;
    Registrations<tuva::IMetaInfoProviderEx> providers_;
};

class GlobalRegistry final : public tuva::Implements<tuva::IGlobalRegistry> {
public:
    tuva::result_t Register(tuva::IGlobalObject* object) override { return objects_.Add(object); }
    tuva::result_t Unregister(tuva::IGlobalObject* object) override { return objects_.Remove(object); }

private:
    Registrations<tuva::IGlobalObject> objects_;
};

}  // namespace host
