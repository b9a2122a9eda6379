// Descriptions of records, for code that reads and writes records without knowing their types.
#pragma once

#include <span>

#include "ostrel/record.h"
#include "tuva/structure.h"

namespace ost {

// Types of fields and registry values. For fields, values above 66 are IDs of records, and 66 means a held
// record of any type.
enum class ValueType : std::uint32_t {
    None = 1,
    UInt8 = 2,
    UInt16 = 3,
    UInt32 = 4,
    UInt64 = 5,
    Bool32 = 6,
    Narrow = 9,  // text in a registry
    Wide = 10,   // the same in UTF-16
    Int32 = 11,
    Int64 = 13,
    Bool = 38,
    Bytes = 48,
    String = 56,
    String16 = 64,
    String8 = 65,
    FirstRecord = 66,
    NamedRecord = 1024,  // for the elements of ost::NamedRecords
};
std::size_t SizeOf(ValueType type);  // returns 0 if the type isn't a number

enum FieldFlags : std::uint32_t {
    kHeldField = 0x10,     // a SerializablePtr
    kVectorField = 0x20,   // a tuva::vector_t other than Bytes
    kBaseField = 0x80,     // the base of the record, without a name
    kUnreadField = 0x100,  // never read from a registry
    kPathField = 0x10000000,
};

struct FieldInfo {
    ValueType type;
    const char* name;
    std::uint32_t flags;
    bool secret;
    std::size_t offset;
    const RecordInfo& (*record)();             // for a base, an embedded record, or the elements
    const tuva::SerObjContainerOps* elements;  // for a vector

    bool IsRecord() const { return type >= ValueType::FirstRecord; }
    void* In(Serializable& record) const { return reinterpret_cast<char*>(&record) + offset; }
    const void* In(const Serializable& record) const { return In(const_cast<Serializable&>(record)); }

    // For vectors only:
    std::size_t CountOf(const void* vector) const;
    void* ElementOf(const void* vector, std::size_t index) const;
    void Refill(void* vector, std::size_t count) const;  // with default elements
};

struct RecordInfo {
    TypeId id;
    const char* name;
    std::span<const FieldInfo> fields;
    std::unique_ptr<Serializable> (*create)();
};

using RecordTable = std::span<const RecordInfo& (*const)()>;
extern const RecordTable kSharedRecords;  // all records of this library

}  // namespace ost
