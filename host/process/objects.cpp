#include "host/process/objects.h"

#include <stdexcept>

#include "tuva/scope_end.h"

namespace host {

void* OwnedObjects::Find(std::type_index type) const {
    for (const auto& [known, object] : objects_)
        if (known == type) return object.get();
    return nullptr;
}

void* OwnedObjects::Add(std::type_index type, const std::function<std::shared_ptr<void>()>& make) {
    if (!beingMade_.insert(type).second)
        throw std::logic_error(std::string(type.name()) + " depends on itself");
    const tuva::AtScopeEnd made([&] { beingMade_.erase(type); });
    return objects_.emplace_back(type, make()).second.get();
}

void OwnedObjects::Clear() {
    for (;;) {
        std::shared_ptr<void> newest;  // destroyed outside the lock: its threads may need other objects
        std::scoped_lock lock(mutex_);
        if (objects_.empty()) return;
        newest = std::move(objects_.back().second);
        objects_.pop_back();
    }
}

}  // namespace host
