// Serializable structures. A record declares its members once:
//
//   struct FileInfo {
//       tuva::string16_t filename;
//       std::uint32_t status = 0;
//       TUVA_RECORD(FileInfo, 0x224BC44F, filename, status)
//   };
//
// Then code that doesn't know the type can copy, compare, read, and write the record.
//
// Some records must be created from their IDs, such as those that are read into an empty any_struct_t. Add
// them to `records` in the package.cpp of their folder in bl/; the module reports these records to the host.
// Records of the host's interfaces are listed in a package.cpp in host/.
//
// Records of the older framework use OST_RECORD (ostrel/record.h). Old settings are copied into them by
// member name (bl/migration/upgrade_context.h), so the names are a file format; ost::Unread<T> excludes a
// member. Records for profiles are in ostrel/records/. The table in ostrel/records.cpp lists them, so host
// and module always know them.
#pragma once

#include <array>
#include <concepts>
#include <optional>
#include <span>
#include <typeinfo>

#include "tuva/datetime.h"
#include "tuva/fields.h"
#include "tuva/vector.h"

namespace tuva {

enum class SerId : std::uint32_t {};

// Type codes of fields. Structures have their SerId instead, and the flag kStructureField.
enum class FieldType : std::uint32_t {
    Int8 = 0x07,
    Int16 = 0x09,
    Int32 = 0x0A,
    Int64 = 0x0B,
    UInt8 = 0x0F,
    UInt16 = 0x11,
    UInt32 = 0x12,
    UInt64 = 0x13,
    Double = 0x1D,
    String8 = 0x21,
    Bool = 0x26,
    DateTime = 0x27,
    String16 = 0x40,
    Variant = 0x41,
    AnyStruct = 0x42,
};

enum FieldFlags : std::uint32_t {
    kVectorField = 0x2000,
    kArrayField = 0x4000,  // with a fixed size, such as the 16 bytes of a GUID
    kOptionalField = 0x8000,
    kStructureField = 0x10000,
};

struct SerObjDescriptor;

// Access to a vector, a fixed array, or an optional value (0 or 1 elements). Functions return 0x80000046 for
// null arguments and invalid indexes.
struct SerObjContainerOps {
    virtual result_t Resize(void* container, std::size_t size) const = 0;
    virtual result_t GetSize(const void* container, std::size_t* size) const = 0;
    virtual result_t GetItem(void* container, std::size_t index, void** item) const = 0;
    virtual const SerObjDescriptor* GetElementDescriptor() const = 0;  // null unless elements are structures
    virtual std::size_t GetElementSize() const = 0;

protected:
    ~SerObjContainerOps() = default;
};

struct SerObjFieldInfo {
    std::uint32_t type;  // a FieldType or a SerId
    const char* name;
    std::uint32_t flags;
    std::size_t offset;
    std::size_t size;
    const SerObjContainerOps* container;               // for vectors, arrays, and optional values
    const SerObjDescriptor& (*structure)() = nullptr;  // for structures and containers of structures
};

// Operations on values whose type is known only at run time.
struct SerObjTypeOps {
    virtual void Construct(void* storage, const void* source) const = 0;  // null source: default value
    virtual void* Create(const void* source, const abi_v1_allocator& allocator) const = 0;  // null: no memory
    virtual void Destroy(void* object) const = 0;  // doesn't free the storage
    virtual void Copy(const void* source, void* destination) const = 0;
    virtual bool Move(void* source, void* destination) const = 0;

protected:
    ~SerObjTypeOps() = default;
};

struct SerObjDescriptor {
    SerId id;
    const char* name;
    std::size_t size;
    std::span<const SerObjFieldInfo> fields;
    const SerObjTypeOps* operations;
};

template <class T>
concept Serializable = requires {
    { T::kSerId } -> std::convertible_to<SerId>;
    T::Fields();
};

template <Serializable T>
const SerObjDescriptor& DescriptorOf();

// A structure and its type, without ownership.
struct anydescrptr_t {
    const void* object = nullptr;
    const SerObjDescriptor* descriptor = nullptr;
};

// Owns a structure whose type is known only at run time.
class any_struct_t {
public:
    any_struct_t() = default;
    // Creates a default instance.
    explicit any_struct_t(const SerObjDescriptor& descriptor, abi_v1_allocator allocator = {});
    template <Serializable T>
    explicit any_struct_t(const T& value) : any_struct_t(anydescrptr_t{&value, &DescriptorOf<T>()}) {}
    explicit any_struct_t(anydescrptr_t source, abi_v1_allocator allocator = {});
    any_struct_t(const any_struct_t& other) { CopyFrom(other); }
    any_struct_t(any_struct_t&& other) noexcept { swap(other); }
    any_struct_t& operator=(any_struct_t other) noexcept {
        swap(other);
        return *this;
    }
    ~any_struct_t() { reset(); }

    void reset();
    void swap(any_struct_t& other) noexcept;
    // Makes a deep copy, with the given allocator or else the source's.
    void CopyFrom(const any_struct_t& source, const abi_v1_allocator* allocator = nullptr);

    explicit operator bool() const { return instance_ != nullptr; }
    void* get() const { return instance_; }
    const SerObjDescriptor* descriptor() const { return descriptor_; }
    SerId GetSerId() const { return instance_ ? descriptor_->id : SerId{}; }
    anydescrptr_t view() const { return {instance_, descriptor_}; }

    // Returns null if the structure has another type.
    template <Serializable T>
    T* As() const {
        return GetSerId() == T::kSerId ? static_cast<T*>(instance_) : nullptr;
    }

private:
    void* instance_ = nullptr;
    const SerObjDescriptor* descriptor_ = nullptr;
    abi_v1_allocator allocator_;
};

// Throws if the structure has another type.
void* CheckedCast(const any_struct_t& structure, SerId expected);
template <Serializable T>
T& Cast(const any_struct_t& structure) {
    return *static_cast<T*>(CheckedCast(structure, T::kSerId));
}

// Returns true if types and all fields are equal.
bool Equal(anydescrptr_t a, anydescrptr_t b);

struct IMetaInfoProvider : IObject {
    static constexpr InterfaceId kIid{0xFE7DA4E6};
    virtual result_t GetMetaInfo(SerId id, const SerObjDescriptor** descriptor) = 0;
};
// Asked if IMetaInfoProvider fails.
struct IMetaInfoProviderEx : IObject {
    static constexpr InterfaceId kIid{0xA53230CB};
    virtual result_t GetTypeName(SerId id, string8_t& name) = 0;
    virtual result_t GetMetaInfo(SerId id, const SerObjDescriptor** descriptor) = 0;
};
// Throws if the ID is unknown.
const SerObjDescriptor& GetSerObjDescriptor(IServiceLocator& locator, SerId id);

}  // namespace tuva

// The serialization ID and members of a record. Its name is that of its type.
#define TUVA_RECORD(Record, id, ...)            \
    static constexpr ::tuva::SerId kSerId{id};  \
    static constexpr char kSerName[] = #Record; \
    TUVA_FIELDS(Record, __VA_ARGS__)

#include "tuva/structure_detail.h"
