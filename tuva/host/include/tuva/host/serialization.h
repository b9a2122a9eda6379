// Turning structures into bytes and texts, and back.
#pragma once

#include <span>

#include "tuva/host/storage.h"

namespace tuva {

struct IBinarySerializer : IObject {
    static constexpr InterfaceId kIid{0x239FC1DB};
    // The buffer comes from `allocator`; the caller frees it there.
    virtual result_t Serialize(const void* structure, const SerObjDescriptor& descriptor,
                               const abi_v1_allocator& allocator, void** buffer, std::uint32_t& size) = 0;
    // Damaged bytes give an error and leave the structure as it was.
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

// Where in a structure it went wrong.
struct SerializationError {
    string16_t object;
    string16_t field;
    std::uint32_t index = 0;  // in a list
};

// Fields become values and nodes of their names, in their order.
struct IStorageSerializer2 : IObject {
    static constexpr InterfaceId kIid{0x7CC64BFF};
    virtual result_t Serialize(anydescrptr_t structure, IStorage* storage,
                               SerializationError* error = nullptr) = 0;
    // What the storage lacks stays as it is in the structure. A failure changes nothing.
    virtual result_t Deserialize(any_struct_t& structure, IStorage* storage,
                                 SerializationError* error = nullptr) = 0;
};
struct IStructureXmlSerializer : IStorageSerializer2 {  // the same under an older id
    using Extends = IStorageSerializer2;
    static constexpr InterfaceId kIid{0x16FB48D6};
};

struct IStructureSerializerFactory : IObject {
    static constexpr InterfaceId kIid{0xE2F30FB9};
    virtual result_t CreateSerializer(InterfacePtr<IStorageSerializer2>& serializer) = 0;
};

// Descriptors of a component library are registered here while it is loaded.
struct IMetaInfoProviderRegistry : IObject {
    static constexpr InterfaceId kIid{0x9F0EFFD8};
    virtual result_t Register(IMetaInfoProviderEx* provider) = 0;
    virtual result_t Unregister(IMetaInfoProviderEx* provider) = 0;
};

}  // namespace tuva
