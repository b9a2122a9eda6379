// Serializes structures to bytes and storages, by their descriptors.
#pragma once

#include "tuva/host/serialization.h"

namespace host {

// Combines several serializers and their factories in one object, so the interface through which a
// caller holds it decides which methods the caller sees. One pair of methods works on a raw buffer
// and takes the descriptor as a separate argument. The other pairs take an anydescrptr_t or
// any_struct_t instead, and work on a byte vector or a storage. The only field is a const pointer,
// so calls change no state in this object.
class Serializer final
    : public tuva::Implements<tuva::IBinarySerializer, tuva::ISerializerFactory, tuva::IBufferSerializer,
                              tuva::IStructureXmlSerializer, tuva::IStructureSerializerFactory> {
public:
    // `types` provides the descriptors of structures that are stored with their type.
    explicit Serializer(tuva::InterfacePtr<tuva::IMetaInfoProvider> types) : types_(std::move(types)) {}

    // `structure` is untyped, so the compiler can't check that it matches `descriptor`. The caller
    // must pass a matching pair.
    tuva::result_t Serialize(const void* structure, const tuva::SerObjDescriptor& descriptor,
                             const tuva::abi_v1_allocator& allocator, void** buffer,
                             std::uint32_t& size) override;
    tuva::result_t Deserialize(void* structure, const tuva::SerObjDescriptor& descriptor, const void* buffer,
                               std::uint32_t size) override;

    // The argument's type selects between the two overloads.
    tuva::result_t CreateSerializer(tuva::InterfacePtr<tuva::IBufferSerializer>& serializer) override;
    tuva::result_t CalculateBufferSize(tuva::anydescrptr_t structure, std::uint32_t& size,
                                       Error& error) override;
    tuva::result_t Serialize(tuva::anydescrptr_t structure, tuva::vector_t<std::uint8_t>& bytes,
                             Error& error) override;
    tuva::result_t Deserialize(tuva::any_struct_t& structure, std::span<const std::uint8_t> bytes,
                               Error& error) override;

    tuva::result_t CreateSerializer(tuva::InterfacePtr<tuva::IStorageSerializer2>& serializer) override;
    tuva::result_t Serialize(tuva::anydescrptr_t structure, tuva::IStorage* storage,
                             tuva::SerializationError* error) override;
    tuva::result_t Deserialize(tuva::any_struct_t& structure, tuva::IStorage* storage,
                               tuva::SerializationError* error) override;

private:
    const tuva::InterfacePtr<tuva::IMetaInfoProvider> types_;
};

}  // namespace host
