// Turning structures into bytes and texts, and back.
#pragma once

#include <span>

#include "tuva/storage.h"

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

// A place to read from and write to.
struct IIO : IObject {
    virtual result_t Read(std::uint64_t offset, void* buffer, std::uint32_t size, std::uint32_t& read) = 0;
    virtual result_t Write(std::uint64_t offset, const void* buffer, std::uint32_t size) = 0;
    virtual result_t GetSize(std::uint64_t& size) = 0;
    virtual result_t SetSize(std::uint64_t size) = 0;
};

struct JsonOptions {
    std::uint32_t unused1 = 0xFFFFFFFF;
    std::uint32_t unused2 = 0xFFFFFFFF;
    bool pretty = false;
};

struct IJsonStorageFactory : IObject {
    static constexpr InterfaceId kIid{0xFA2D0570};
    // An empty document; Flush writes it into the IO.
    virtual result_t CreateJsonStorage(IIO* io, const JsonOptions& options,
                                       InterfacePtr<IStorage>& storage) = 0;
    virtual result_t OpenJsonStorage(IIO* io, bool readOnly, InterfacePtr<IStorage>& storage) = 0;
};

struct IStorageSerializer : IObject {
    virtual result_t Serialize(anydescrptr_t structure, IStorage* storage) = 0;
    virtual result_t Deserialize(any_struct_t& structure, IStorage* storage) = 0;
};

struct IStructureSerializerFactory : IObject {
    static constexpr InterfaceId kIid{0xE2F30FB9};
    virtual result_t CreateSerializer(InterfacePtr<IStorageSerializer>& serializer) = 0;
};

// Descriptors of a component library are registered here while it is loaded.
struct IMetaInfoProviderRegistry : IObject {
    static constexpr InterfaceId kIid{0x9F0EFFD8};
    virtual result_t Register(IMetaInfoProviderEx* provider) = 0;
    virtual result_t Unregister(IMetaInfoProviderEx* provider) = 0;
};

}  // namespace tuva
