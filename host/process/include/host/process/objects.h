// Stores the objects of all folders for an owner, one of each type.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <typeindex>
#include <vector>

#include "tuva/object.h"

namespace host {

// Creates an object when it is first used, from its owner if the constructor accepts one. Destroys objects in
// reverse order, so those that an object gets in its constructor outlive it. Thread-safe.
class OwnedObjects {
public:
    ~OwnedObjects() { Clear(); }

    template <class T, class Owner>
    T& Get(Owner& owner) {
        std::scoped_lock lock(mutex_);  // also held during creation, which prevents a second object
        void* object = Find(typeid(T));
        if constexpr (requires { new T(owner); }) {
            if (!object) object = Add(typeid(T), [&] { return Own(new T(owner)); });
        } else {
            if (!object) object = Add(typeid(T), [] { return Own(new T()); });
        }
        return *static_cast<T*>(object);
    }

    void Clear();

private:
    template <class T>
    static std::shared_ptr<void> Own(T* object) {
        if constexpr (std::is_base_of_v<tuva::IObject, T>) {
            return {object, [](T* counted) { counted->Release(); }};
        } else {
            return std::shared_ptr<T>(object);
        }
    }

    void* Find(std::type_index type) const;
    void* Add(std::type_index type, const std::function<std::shared_ptr<void>()>& make);

    std::recursive_mutex mutex_;
    std::vector<std::pair<std::type_index, std::shared_ptr<void>>> objects_;  // oldest first
    std::set<std::type_index> beingMade_;
};

// Objects outside the service, such as proxies with their logins. They outlive "restart" and "reboot", but
// not the program.
class World {
public:
    template <class T>
    T& Get() {
        return objects_.Get<T>(*this);
    }

private:
    OwnedObjects objects_;
};

}  // namespace host
