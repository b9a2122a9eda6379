// Turns structures into nodes and values, and back.
#pragma once

#include "tuva/host/serialization.h"

namespace host {

// Throws where the storage refuses a field or holds something else; place() then says which.
class StructureWalker {
public:
    explicit StructureWalker(tuva::IMetaInfoProvider& types) : types_(types) {}

    void Write(tuva::anydescrptr_t structure, tuva::IStorage& node);
    void Write(const tuva::any_struct_t& structure, tuva::IStorage& node);  // with its type

    // Fields that the node lacks stay as they are.
    void Read(void* structure, const tuva::SerObjDescriptor& descriptor, tuva::IStorage& node);
    void Read(tuva::any_struct_t& structure, tuva::IStorage& node);

    // A default instance of a type that the provider knows.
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
