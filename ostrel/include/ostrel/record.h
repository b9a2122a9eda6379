// Records that the task manager, its tasks, and its clients exchange. Declare a record once:
//
//   struct AclRule : Record<AclRule, 0x224D00, 28> {
//       String principal;
//       std::uint32_t allowedAreas = 0;
//       OST_RECORD(AclRule, principal, allowedAreas)
//   };
//
// and list it in a table of records (ostrel/record_table.h), to copy, compare, read, and write it.
#pragma once

#include <memory>
#include <span>

#include "ostrel/error.h"
#include "tuva/fields.h"

namespace ost {

enum class TypeId : std::uint32_t {};
inline constexpr TypeId kAnyType{0xFFFFFFFF};

struct RecordInfo;

class Serializable {
public:
    virtual ~Serializable() = default;

    virtual TypeId GetTypeId() const = 0;
    // Returns true for the record's own ID, those of its bases, and kAnyType.
    virtual bool isBasedOn(TypeId id) const = 0;
    // Copies the members that both records have. `strict` accepts only sources based on this record's type.
    virtual error_t Assign(const Serializable& source, bool strict, bool checkOnly = false) = 0;
    virtual std::uint32_t GetSize() const = 0;  // as counted by the framework, if known
    virtual void Reset() = 0;                   // restores the defaults; some records reset less
    virtual std::unique_ptr<Serializable> Clone() const = 0;
    virtual const RecordInfo& GetInfo() const = 0;

protected:
    Serializable() = default;
    Serializable(const Serializable&) = default;
    Serializable& operator=(const Serializable&) = default;
};

// Returns the description of a type. Defined in ostrel/record_table.h.
template <class T>
const RecordInfo& InfoOf();

template <class Self, std::uint32_t id, std::uint32_t size = 0, class Base = Serializable>
class Record : public Base {
public:
    static constexpr TypeId kTypeId{id};
    using BaseRecord = Base;

    Record() = default;
    using Base::Base;

    TypeId GetTypeId() const override { return kTypeId; }
    bool isBasedOn(TypeId other) const override {
        if (other == kTypeId) return true;
        if constexpr (kIsDerived) {
            return Base::isBasedOn(other);
        } else {
            return other == kAnyType;
        }
    }
    error_t Assign(const Serializable& source, bool strict, bool checkOnly = false) override {
        if (source.isBasedOn(kTypeId)) return checkOnly ? sOk : Copy(static_cast<const Self&>(source));
        if (strict) return eOtherRecordType;
        if constexpr (kIsDerived) {
            return Base::Assign(source, false, checkOnly);
        } else {
            return eInvalidType;
        }
    }
    std::uint32_t GetSize() const override { return size ? size : sizeof(Self); }
    void Reset() override { self() = Self(); }
    std::unique_ptr<Serializable> Clone() const override { return std::make_unique<Self>(self()); }
    const RecordInfo& GetInfo() const override { return InfoOf<Self>(); }

private:
    static constexpr bool kIsDerived = !std::is_same_v<Base, Serializable>;

    Self& self() { return static_cast<Self&>(*this); }
    const Self& self() const { return static_cast<const Self&>(*this); }

    // `source` may be this record, or a part of it.
    error_t Copy(const Self& source) try {
        Self copy(source);
        self() = std::move(copy);
        return sOk;
    } catch (const std::bad_alloc&) {
        return eOutOfMemory;
    }
};

// Returns null if the record has another type.
template <class T>
T* Cast(Serializable* record) {
    return record && record->isBasedOn(T::kTypeId) ? static_cast<T*>(record) : nullptr;
}
template <class T>
const T* Cast(const Serializable* record) {
    return Cast<T>(const_cast<Serializable*>(record));
}

// Both functions return null for unknown types.
std::unique_ptr<Serializable> CreateRecord(TypeId id);
const RecordInfo* FindRecordInfo(TypeId id);

// Returns 0 if the records are equal, or else 0x8000004A.
error_t Compare(const Serializable& a, const Serializable& b);

// Owns a record of any type, or none. Copies are deep.
class SerializablePtr {
public:
    SerializablePtr() = default;
    SerializablePtr(std::unique_ptr<Serializable> record) : record_(std::move(record)) {}
    template <class T>
        requires std::derived_from<T, Serializable>
    SerializablePtr(std::unique_ptr<T> record) : record_(std::move(record)) {}
    SerializablePtr(const SerializablePtr& other) : record_(other ? other->Clone() : nullptr) {}
    SerializablePtr(SerializablePtr&&) = default;
    SerializablePtr& operator=(SerializablePtr other) noexcept {
        record_.swap(other.record_);
        return *this;
    }

    // Creates a new record. Returns 0x80000040 for kAnyType, and 0x8000004C for unknown types.
    error_t Create(TypeId id);

    explicit operator bool() const { return record_ != nullptr; }
    Serializable* get() const { return record_.get(); }
    Serializable* operator->() const { return record_.get(); }
    Serializable& operator*() const { return *record_; }
    void reset() { record_.reset(); }

    template <class T>
    T* As() const {
        return Cast<T>(record_.get());
    }

private:
    std::unique_ptr<Serializable> record_;
};

}  // namespace ost

#define OST_RECORD(Record, ...)                 \
    static constexpr char kSerName[] = #Record; \
    TUVA_FIELDS(Record, __VA_ARGS__)
