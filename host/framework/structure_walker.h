// Converts structures to nodes and values, and back.
#pragma once

#include "tuva/host/serialization.h"

namespace host {

// Throws if the storage rejects a field or has another type for it. place() then returns the field.
class StructureWalker {
public:
    explicit StructureWalker(tuva::IMetaInfoProvider& types) : types_(types) {}

    void Write(tuva::anydescrptr_t structure, tuva::IStorage& node);
    void Write(const tuva::any_struct_t& structure, tuva::IStorage& node);  // also writes its type

    // Missing fields keep their values, except that optional ones become empty.
    void Read(void* structure, const tuva::SerObjDescriptor& descriptor, tuva::IStorage& node);
    void Read(tuva::any_struct_t& structure, tuva::IStorage& node);

    // Creates a default instance.
    tuva::any_struct_t Create(tuva::SerId id);

    tuva::SerializationError place() const;

private:
    using Field = tuva::SerObjFieldInfo;

    void WriteField(const Field& field, const void* address, tuva::IStorage& node);
    void WriteItem(const Field& field, const void* item, tuva::IStorage& node, const char* name);
    void Write(const tuva::variant_t& value, tuva::IStorage& node);

    void ReadField(const Field& field, void* address, tuva::IStorage& node);
    void ReadElements(const Field& field, void* container, tuva::IStorage& list);
    bool ReadItem(const Field& field, void* item, tuva::IStorage& node, const char* name);
    void Read(tuva::variant_t& value, tuva::IStorage& node);

    tuva::IMetaInfoProvider& types_;
    const char* object_ = "";
    const char* field_ = "";
    std::uint32_t index_ = 0;
};

}  // namespace host
