#include "host/framework/serializer.h"

#include <cstring>

#include "document.h"
#include "structure_walker.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

InterfacePtr<IStorage> InMemory(const Tree& tree) {
    return OpenStorage(std::make_shared<Document>(tree, Document::Kind::Exact, nullptr, nullptr));
}

class SerializationFailure final : public Implements<ISerializationError> {
public:
    SerializationFailure(result_t code, const SerializationError& place) : code_(code), place_(place) {}

    result_t GetCode() override { return code_; }
    result_t GetMessage(string16_t& message) override {
        return Guarded(nullptr, [&] {
            const auto reason = text::Cast<string16_t>(GetResultCodeText(code_));
            message = place_.object.empty() ? reason : place_.object + u"." + place_.field + u": " + reason;
        });
    }

private:
    const result_t code_;
    const SerializationError place_;
};

void Tell(SerializationError* error, result_t, const SerializationError& place) {
    if (error) *error = place;
}
void Tell(IBufferSerializer::Error& error, result_t code, const SerializationError& place) {
    error = Make<SerializationFailure>(code, place);
}

// Runs `walk` over a structure, and reports where it failed.
template <class Error, class Walk>
result_t Walked(IMetaInfoProvider& types, Error&& error, Walk walk) {
    StructureWalker walker(types);
    const result_t result = Guarded(nullptr, [&] { walk(walker); });
    if (Failed(result)) std::ignore = Guarded(nullptr, [&] { Tell(error, result, walker.place()); });
    return result;
}

// Writes the serialization ID, then the fields.
string8_t WriteBytes(StructureWalker& walker, anydescrptr_t structure) {
    const auto tree = std::make_shared<Node>();
    walker.Write(structure, *InMemory(tree));
    string8_t bytes(sizeof(SerId), '\0');
    std::memcpy(bytes.data(), &structure.descriptor->id, sizeof(SerId));
    return bytes + ToBytes(*tree);
}

// If `structure` is empty, creates one of the type that the bytes specify.
void ReadBytes(StructureWalker& walker, std::string_view bytes, any_struct_t& structure) {
    if (bytes.size() < sizeof(SerId)) throw ResultCodeException(eInvalidSize);
    SerId id;
    std::memcpy(&id, bytes.data(), sizeof(id));
    any_struct_t read = structure ? structure : walker.Create(id);
    if (read.GetSerId() != id) throw ResultCodeException(eInvalidType);
    walker.Read(read.get(), *read.descriptor(), *InMemory(FromBytes(bytes.substr(sizeof(id)))));
    structure.swap(read);
}

}  // namespace

result_t Serializer::Serialize(const void* structure, const SerObjDescriptor& descriptor,
                               const abi_v1_allocator& allocator, void** buffer, std::uint32_t& size) {
    *buffer = nullptr;
    size = 0;
    if (!structure) return eInvalidArgument;
    return Walked(*types_, nullptr, [&](StructureWalker& walker) {
        const string8_t bytes = WriteBytes(walker, {structure, &descriptor});
        *buffer = AllocateOrThrow(allocator, bytes.size());
        std::memcpy(*buffer, bytes.data(), bytes.size());
        size = static_cast<std::uint32_t>(bytes.size());
    });
}

result_t Serializer::Deserialize(void* structure, const SerObjDescriptor& descriptor, const void* buffer,
                                 std::uint32_t size) {
    if (!structure || !buffer) return eInvalidArgument;
    return Walked(*types_, nullptr, [&](StructureWalker& walker) {
        any_struct_t read(anydescrptr_t{structure, &descriptor});
        ReadBytes(walker, {static_cast<const char*>(buffer), size}, read);
        descriptor.operations->Move(read.get(), structure);
    });
}

result_t Serializer::CreateSerializer(InterfacePtr<IBufferSerializer>& serializer) {
    return serializer = InterfacePtr<IBufferSerializer>(this), sOk;
}

result_t Serializer::CalculateBufferSize(anydescrptr_t structure, std::uint32_t& size, Error& error) {
    vector_t<std::uint8_t> bytes;
    const result_t result = Serialize(structure, bytes, error);
    if (Succeeded(result)) size = static_cast<std::uint32_t>(bytes.size());
    return result;
}

result_t Serializer::Serialize(anydescrptr_t structure, vector_t<std::uint8_t>& bytes, Error& error) {
    if (!structure.object || !structure.descriptor) return eInvalidArgument;
    return Walked(*types_, error, [&](StructureWalker& walker) {
        const string8_t content = WriteBytes(walker, structure);
        bytes.assign(content.begin(), content.end());
    });
}

result_t Serializer::Deserialize(any_struct_t& structure, std::span<const std::uint8_t> bytes, Error& error) {
    const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return Walked(*types_, error, [&](StructureWalker& walker) { ReadBytes(walker, content, structure); });
}

result_t Serializer::CreateSerializer(InterfacePtr<IStorageSerializer2>& serializer) {
    return serializer = InterfacePtr<IStorageSerializer2>(this), sOk;
}

result_t Serializer::Serialize(anydescrptr_t structure, IStorage* storage, SerializationError* error) {
    if (!structure.object || !structure.descriptor || !storage) return eInvalidArgument;
    return Walked(*types_, error, [&](StructureWalker& walker) { walker.Write(structure, *storage); });
}

result_t Serializer::Deserialize(any_struct_t& structure, IStorage* storage, SerializationError* error) {
    if (!storage) return eInvalidArgument;
    return Walked(*types_, error, [&](StructureWalker& walker) {
        any_struct_t read = structure;
        if (read) {
            walker.Read(read.get(), *read.descriptor(), *storage);
        } else {
            walker.Read(read, *storage);
        }
        structure.swap(read);
    });
}

}  // namespace host
