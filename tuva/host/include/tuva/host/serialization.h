// Converts structures to bytes and storages, and back.
#pragma once

#include <span>

#include "tuva/host/storage.h"

namespace tuva {

struct IBinarySerializer : IObject {
    static constexpr InterfaceId kIid{0x239FC1DB};
    // Allocates the buffer with `allocator`; the caller frees it there.
    virtual result_t Serialize(const void* structure, const SerObjDescriptor& descriptor,
                               const abi_v1_allocator& allocator, void** buffer, std::uint32_t& size) = 0;
    // On failure, the structure doesn't change.
    virtual result_t Deserialize(void* structure, const SerObjDescriptor& descriptor, const void* buffer,
                                 std::uint32_t size) = 0;
};

struct ISerializationError : IObject {
    virtual result_t GetCode() = 0;
    virtual result_t GetMessage(string16_t& message) = 0;
};

struct IBufferSerializer : IObject {
    using Error = InterfacePtr<ISerializationError>;
    virtual result_t CalculateBufferSize(anydescrptr_t structure, std::uint32_t& size, Error& error) = 0;
    virtual result_t Serialize(anydescrptr_t structure, vector_t<std::uint8_t>& bytes, Error& error) = 0;
    virtual result_t Deserialize(any_struct_t& structure, std::span<const std::uint8_t> bytes,
                                 Error& error) = 0;
};

struct ISerializerFactory : IObject {
    static constexpr InterfaceId kIid{0xED899BA4};
    virtual result_t CreateSerializer(InterfacePtr<IBufferSerializer>& serializer) = 0;
};

// The place in a structure where the conversion failed.
struct SerializationError {
    string16_t object;
    string16_t field;
    std::uint32_t index = 0;  // of a list element
};

// Fields become values and nodes with the same names, in the same order.
struct IStorageSerializer2 : IObject {
    static constexpr InterfaceId kIid{0x7CC64BFF};
    virtual result_t Serialize(anydescrptr_t structure, IStorage* storage,
                               SerializationError* error = nullptr) = 0;
    // Fields that the storage lacks keep their values, except that optional ones become empty. On failure,
    // nothing changes.
    virtual result_t Deserialize(any_struct_t& structure, IStorage* storage,
                                 SerializationError* error = nullptr) = 0;
};
struct IStructureXmlSerializer : IStorageSerializer2 {  // the same interface with an older ID
    using Extends = IStorageSerializer2;
    static constexpr InterfaceId kIid{0x16FB48D6};
};

struct IStructureSerializerFactory : IObject {
    static constexpr InterfaceId kIid{0xE2F30FB9};
    virtual result_t CreateSerializer(InterfacePtr<IStorageSerializer2>& serializer) = 0;
};

// Component libraries register their descriptors here while they are loaded.
struct IMetaInfoProviderRegistry : IObject {
    static constexpr InterfaceId kIid{0x9F0EFFD8};
    virtual result_t Register(IMetaInfoProviderEx* provider) = 0;
    virtual result_t Unregister(IMetaInfoProviderEx* provider) = 0;
};

}  // namespace tuva
