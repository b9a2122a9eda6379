// Reference-counted objects and their interfaces.
//
//   struct IClock : tuva::IObject {
//       static constexpr tuva::InterfaceId kIid{0x12345678};
//       virtual tuva::result_t Now(tuva::DateTime& time) = 0;
//   };
//
//   class Clock final : public tuva::Implements<IClock> { ... };
//
//   tuva::InterfacePtr<IClock> clock = tuva::Make<Clock>(...);
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "tuva/result.h"

namespace tuva {

enum class InterfaceId : std::uint32_t {};
enum class ClassId : std::uint32_t {};

constexpr std::uint32_t Code(InterfaceId id) {
    return static_cast<std::uint32_t>(id);
}
constexpr std::uint32_t Code(ClassId id) {
    return static_cast<std::uint32_t>(id);
}

struct IObject {
    static constexpr InterfaceId kIid{0};

    virtual std::uint32_t AddRef() = 0;
    virtual std::uint32_t Release() = 0;
    // Sets `out` to a new reference, or to null on failure.
    virtual result_t QueryInterface(InterfaceId iid, void** out) = 0;

protected:
    virtual ~IObject() = default;  // objects delete themselves on their last Release
};

// Owns one reference.
template <class T>
class InterfacePtr {
public:
    using element_type = T;

    InterfacePtr() = default;
    InterfacePtr(std::nullptr_t) {}
    explicit InterfacePtr(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    InterfacePtr(const InterfacePtr& other) : InterfacePtr(other.object_) {}
    InterfacePtr(InterfacePtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
        requires std::is_convertible_v<U*, T*>
    InterfacePtr(const InterfacePtr<U>& other) : InterfacePtr(other.get()) {}
    template <class U>
        requires std::is_convertible_v<U*, T*>
    InterfacePtr(InterfacePtr<U>&& other) noexcept : object_(other.Detach()) {}
    ~InterfacePtr() {
        if (object_) object_->Release();
    }
    InterfacePtr& operator=(InterfacePtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over an existing reference.
    static InterfacePtr Adopt(T* object) {
        InterfacePtr result;
        result.object_ = object;
        return result;
    }
    // The caller must release the reference.
    [[nodiscard]] T* Detach() noexcept { return std::exchange(object_, nullptr); }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    void reset() { *this = nullptr; }

    // For output arguments. Releases the current reference first.
    T** Put() {
        reset();
        return &object_;
    }
    void** PutVoid() { return reinterpret_cast<void**>(Put()); }

    // Returns null if the object doesn't implement the interface.
    template <class U>
    InterfacePtr<U> As() const {
        InterfacePtr<U> other;
        if (object_ && Failed(object_->QueryInterface(U::kIid, other.PutVoid()))) return nullptr;
        return other;
    }

    template <class U>
    bool operator==(const InterfacePtr<U>& other) const {
        return object_ == other.get();
    }
    bool operator==(std::nullptr_t) const { return object_ == nullptr; }

private:
    T* object_ = nullptr;
};

// Counts the module's objects. The host may unload the module when none are left.
class ModuleObject {
public:
    static std::uint32_t Count() { return count_; }

protected:
    ModuleObject() { ++count_; }
    ModuleObject(const ModuleObject&) { ++count_; }
    ModuleObject& operator=(const ModuleObject&) = default;
    ~ModuleObject() { --count_; }

private:
    static inline std::atomic<std::uint32_t> count_ = 0;
};

// Returns null if the object doesn't implement the interface. An interface that extends another one declares
// `using Extends = IOther;`.
template <class Interface, class Object>
void* FindInterface(Object* object, InterfaceId iid) {
    if (iid == Interface::kIid) return static_cast<Interface*>(object);
    if constexpr (requires { typename Interface::Extends; })
        return FindInterface<typename Interface::Extends>(static_cast<Interface*>(object), iid);
    return nullptr;
}

// The base class of objects that implement these interfaces. Make returns their first reference.
template <class First, class... Others>
class Implements : public First, public Others..., protected ModuleObject {
public:
    std::uint32_t AddRef() override { return ++references_; }
    std::uint32_t Release() override {
        const std::uint32_t left = --references_;
        if (left == 0) delete this;
        return left;
    }
    result_t QueryInterface(InterfaceId iid, void** out) override {
        void* found = iid == IObject::kIid ? static_cast<First*>(this) : FindInterface<First>(this, iid);
        ((found = found ? found : FindInterface<Others>(this, iid)), ...);
        *out = found;
        if (!found) return eInterfaceNotSupported;
        AddRef();
        return sOk;
    }

protected:
    Implements() = default;
    virtual ~Implements() = default;

private:
    std::atomic<std::uint32_t> references_ = 1;
};

template <class T, class... Arguments>
InterfacePtr<T> Make(Arguments&&... arguments) {
    return InterfacePtr<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace tuva
