// A member of a logic that survives a restart. Use it like any other member; changes are stored immediately:
//
//   PersistentParam<bool> isSilent_{*this, "IsSilent"};                  // in the logic's own section
//   PersistentParam<std::uint32_t> reports_{*this, {"", "Reports"}, 5};  // in the root; 5 by default
//   // Traces don't show the value:
//   PersistentParam<tuva::string8_t, InTraces::Hidden> token_{*this, "Token"};
//
//   if (!isSilent_) reports_ = reports_ + 1;
//
// It holds a bool, a number, an enumeration, a tuva::DateTime, a text, bytes, or a record. To make several
// steps atomic, lock one of the members with std::scoped_lock.
#pragma once

#include <mutex>

#include "bl/core/persistent_storage.h"
#include "tuva/service_locator.h"

namespace product_platform {

struct PersistentName {
    std::string_view section;
    std::string_view name;
};

template <class T, InTraces kInTraces = InTraces::Shown>
class PersistentParam {
public:
    template <class L>
    PersistentParam(const L& logic, const char* name, T byDefault = {})
        : PersistentParam(logic, {SectionOf(L::kName), name}, std::move(byDefault)) {}
    template <class L>
        requires requires { L::kName; }
    PersistentParam(const L& logic, PersistentName name, T byDefault = {})
        : PersistentParam(*tuva::Get<IBlPersistentStorage>(*logic.context().locator), name,
                          std::move(byDefault)) {}
    PersistentParam(IBlPersistentStorage& storage, PersistentName name, T byDefault = {})
        : storage_(&storage), default_(std::move(byDefault)), value_(Open(name)) {}
    PersistentParam(const PersistentParam&) = delete;
    PersistentParam& operator=(const PersistentParam&) = delete;

    T Get() const {
        const std::scoped_lock lock(*value_);
        if constexpr (tuva::Serializable<T>) {
            const tuva::anydescrptr_t held = value_->Get();
            if (!held.descriptor || held.descriptor->id != T::kSerId)
                throw tuva::CheckFailedException(
                    "Got unexpected type of serializable object from persistent data");
            return *static_cast<const T*>(held.object);
        } else {
            // Other code may have opened the value with a different type.
            tuva::variant_t read = ToVariant(default_);
            std::ignore = tuva::Convert(value_->Get(), read);
            return static_cast<T>(*read.Get<Stored>());
        }
    }
    // Returns 1 if the value is unchanged. A failed write is traced, and the next Set repeats it.
    tuva::result_t Set(const T& value) {
        if constexpr (tuva::Serializable<T>) {
            return value_->Set(View(value));
        } else {
            return value_->Set(ToVariant(value));
        }
    }

    operator T() const { return Get(); }
    PersistentParam& operator=(const T& value) {
        std::ignore = Set(value);
        return *this;
    }

    void lock() const { value_->Lock(); }
    bool try_lock() const { return value_->TryLock(); }
    void unlock() const { value_->Unlock(); }

private:
    using Value = std::conditional_t<tuva::Serializable<T>, IPersistentMember, IPersistentValue>;
    using Stored =
        typename std::conditional_t<std::is_enum_v<T>, std::underlying_type<T>, std::type_identity<T>>::type;

    // A logic's name may begin with a prefix for traces: "prefix\tName".
    static constexpr std::string_view SectionOf(std::string_view logic) {
        return logic.substr(logic.find('\t') + 1);
    }
    static tuva::variant_t ToVariant(const T& value) { return static_cast<Stored>(value); }
    static tuva::anydescrptr_t View(const T& value) { return {&value, &tuva::DescriptorOf<T>()}; }

    tuva::InterfacePtr<Value> Open(PersistentName name) const {
        if constexpr (tuva::Serializable<T>) {
            return storage_->OpenMember(name.section, name.name, View(default_), kInTraces);
        } else {
            return storage_->OpenValue(name.section, name.name, ToVariant(default_), kInTraces);
        }
    }

    const BlPersistentStorage storage_;  // kept, so that others who open the value share it
    const T default_;
    const tuva::InterfacePtr<Value> value_;
};

}  // namespace product_platform
