#include "structure_walker.h"

#include <cstring>

#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

namespace {

// Names in a node that contains a value and its type.
constexpr char kType[] = "type";
constexpr char kValue[] = "value";

constexpr std::pair<FieldType, VariantType> kValueTypes[] = {
    {FieldType::Int8, VariantType::Int8},         {FieldType::Int16, VariantType::Int16},
    {FieldType::Int32, VariantType::Int32},       {FieldType::Int64, VariantType::Int64},
    {FieldType::UInt8, VariantType::UInt8},       {FieldType::UInt16, VariantType::UInt16},
    {FieldType::UInt32, VariantType::UInt32},     {FieldType::UInt64, VariantType::UInt64},
    {FieldType::Double, VariantType::Double},     {FieldType::String8, VariantType::String8},
    {FieldType::Bool, VariantType::Bool},         {FieldType::DateTime, VariantType::DateTime},
    {FieldType::String16, VariantType::String16},
};

VariantType TypeOfField(std::uint32_t type) {
    for (const auto& [field, value] : kValueTypes)
        if (field == static_cast<FieldType>(type)) return value;
    throw ResultCodeException(eInvalidType);
}

variant_t ReferTo(const void* item, VariantType type) {
    variant_t reference;
    VisitVariantType(type, [&]<class T>(std::type_identity<T>) {
        reference = variant_t::Ref(*const_cast<T*>(static_cast<const T*>(item)));
    });
    return reference;
}

bool Is(const SerObjFieldInfo& field, FieldType type) {
    return !(field.flags & kStructureField) && field.type == static_cast<std::uint32_t>(type);
}
bool IsBytes(const SerObjFieldInfo& field) {
    return Is(field, FieldType::UInt8) && !(field.flags & kOptionalField);
}

std::size_t SizeOf(const SerObjFieldInfo& field, const void* container) {
    std::size_t size = 0;
    Check(field.container->GetSize(container, &size));
    return size;
}
void* ItemAt(const SerObjFieldInfo& field, const void* container, std::size_t index) {
    void* item = nullptr;
    Check(field.container->GetItem(const_cast<void*>(container), index, &item));
    return item;
}

// Returns false if not found. Throws on other failures.
bool Found(result_t result) {
    if (!IsNotFound(result)) Check(result);
    return !IsNotFound(result);
}

// Creates an empty child node. Without a name, returns the node itself.
InterfacePtr<IStorage> NewChild(IStorage& node, const char* name) {
    if (!name) return InterfacePtr(&node);
    Found(node.RemoveNode(name));
    InterfacePtr<IStorage> child;
    Check(node.AppendNode(name, child));
    return child;
}
InterfacePtr<IStorage> FindChild(IStorage& node, const char* name) {
    if (!name) return InterfacePtr(&node);
    InterfacePtr<IStorage> child;
    return Found(node.GetNode(name, child)) ? child : nullptr;
}

// Clears the earlier value of a field that is empty now.
void Clear(IStorage& node, const char* name) {
    Found(node.RemoveNode(name));
    variant_t old;
    if (Found(node.GetValue(name, old))) Check(node.SetValue(name, variant_t::Null()));
}

}  // namespace

any_struct_t StructureWalker::Create(SerId id) {
    const SerObjDescriptor* descriptor = nullptr;
    Check(types_.GetMetaInfo(id, &descriptor));
    return any_struct_t(*descriptor);
}

SerializationError StructureWalker::place() const {
    return {text::Cast<string16_t>(std::string_view(object_)),
            text::Cast<string16_t>(std::string_view(field_)), index_};
}

void StructureWalker::Write(anydescrptr_t structure, IStorage& node) {
    for (const Field& field : structure.descriptor->fields) {
        object_ = structure.descriptor->name;
        field_ = field.name;
        index_ = 0;
        WriteField(field, static_cast<const char*>(structure.object) + field.offset, node);
    }
}

void StructureWalker::WriteField(const Field& field, const void* address, IStorage& node) {
    if (!field.container) return WriteItem(field, address, node, field.name);
    const std::size_t size = SizeOf(field, address);
    if (field.flags & kOptionalField)
        return size ? WriteItem(field, ItemAt(field, address, 0), node, field.name) : Clear(node, field.name);
    if (IsBytes(field)) {
        const auto* const bytes =
            size ? static_cast<const std::uint8_t*>(ItemAt(field, address, 0)) : nullptr;
        return Check(node.SetValue(field.name, variant_t::Range(bytes, size)));
    }
    const auto list = NewChild(node, field.name);
    if (const auto elements = list.As<IStorageList>()) Check(elements->MakeList());
    for (std::size_t i = 0; i < size; ++i) {
        index_ = static_cast<std::uint32_t>(i);
        InterfacePtr<IStorage> element;
        Check(list->AppendNode({}, element));
        WriteItem(field, ItemAt(field, address, i), *element, nullptr);
    }
}

void StructureWalker::WriteItem(const Field& field, const void* item, IStorage& node, const char* name) {
    if (field.flags & kStructureField) {
        Write(anydescrptr_t{item, &field.structure()}, *NewChild(node, name));
    } else if (Is(field, FieldType::Variant)) {
        Write(*static_cast<const variant_t*>(item), *NewChild(node, name));
    } else if (Is(field, FieldType::AnyStruct)) {
        Write(*static_cast<const any_struct_t*>(item), *NewChild(node, name));
    } else {
        Check(node.SetValue(name ? name : "", ReferTo(item, TypeOfField(field.type))));
    }
}

void StructureWalker::Write(const variant_t& value, IStorage& node) {
    if (value.IsEmpty()) return;
    const bool isRange = value.baseType() == VariantType::Range;
    Check(node.SetValue(kType, static_cast<std::uint32_t>(isRange ? VariantType::Bytes : value.baseType())));
    if (const auto* structure = value.Get<any_struct_t>()) {
        Write(*structure, *NewChild(node, kValue));
    } else {
        Check(node.SetValue(kValue, value));
    }
}

void StructureWalker::Write(const any_struct_t& structure, IStorage& node) {
    if (!structure) return;
    Check(node.SetValue(kType, static_cast<std::uint32_t>(structure.GetSerId())));
    Write(structure.view(), *NewChild(node, kValue));
}

void StructureWalker::Read(void* structure, const SerObjDescriptor& descriptor, IStorage& node) {
    for (const Field& field : descriptor.fields) {
        object_ = descriptor.name;
        field_ = field.name;
        index_ = 0;
        ReadField(field, static_cast<char*>(structure) + field.offset, node);
    }
}

void StructureWalker::ReadField(const Field& field, void* address, IStorage& node) {
    if (!field.container) {
        ReadItem(field, address, node, field.name);
    } else if (field.flags & kOptionalField) {
        Check(field.container->Resize(address, 1));
        if (!ReadItem(field, ItemAt(field, address, 0), node, field.name))
            Check(field.container->Resize(address, 0));
    } else if (IsBytes(field)) {
        variant_t value = variant_t::Bytes();
        if (!Found(node.GetValue(field.name, value))) return;
        const auto& bytes = *value.Get<variant_t::Bytes>();
        Check(field.container->Resize(address, bytes.size()));
        if (!bytes.empty()) std::memcpy(ItemAt(field, address, 0), bytes.data(), bytes.size());
    } else if (const auto list = FindChild(node, field.name)) {
        ReadElements(field, address, *list);
    }
}

void StructureWalker::ReadElements(const Field& field, void* container, IStorage& list) {
    std::uint32_t count = 0;
    Check(list.GetNodesCount(count));
    if (field.flags & kVectorField) Check(field.container->Resize(container, 0));
    Check(field.container->Resize(container, count));
    for (std::uint32_t i = 0; i < count; ++i) {
        index_ = i;
        InterfacePtr<IStorage> element;
        Check(list.GetNode(i, element));
        ReadItem(field, ItemAt(field, container, i), *element, nullptr);
    }
}

bool StructureWalker::ReadItem(const Field& field, void* item, IStorage& node, const char* name) {
    const bool isVariant = Is(field, FieldType::Variant), isAnyStruct = Is(field, FieldType::AnyStruct);
    if (!(field.flags & kStructureField) && !isVariant && !isAnyStruct) {
        variant_t target = ReferTo(item, TypeOfField(field.type));
        return Found(node.GetValue(name ? name : "", target));
    }
    const auto child = FindChild(node, name);
    if (!child) return false;
    if (isVariant) {
        Read(*static_cast<variant_t*>(item), *child);
    } else if (isAnyStruct) {
        Read(*static_cast<any_struct_t*>(item), *child);
    } else {
        Read(item, field.structure(), *child);
    }
    return true;
}

void StructureWalker::Read(variant_t& value, IStorage& node) {
    value = {};
    std::uint32_t code = 0;
    variant_t type = variant_t::Ref(code);
    if (!Found(node.GetValue(kType, type))) return;
    if (static_cast<VariantType>(code) == VariantType::Null) {
        value = variant_t::Null();
    } else if (static_cast<VariantType>(code) == VariantType::Struct) {
        any_struct_t structure;
        if (const auto child = FindChild(node, kValue)) Read(structure, *child);
        value = std::move(structure);
    } else {
        const bool known = VisitVariantType(static_cast<VariantType>(code),
                                            [&]<class T>(std::type_identity<T>) { value = T(); });
        Check(known ? node.GetValue(kValue, value) : eInvalidType);
    }
}

void StructureWalker::Read(any_struct_t& structure, IStorage& node) {
    structure.reset();
    std::uint32_t id = 0;
    variant_t type = variant_t::Ref(id);
    if (!Found(node.GetValue(kType, type))) return;
    any_struct_t read = Create(SerId{id});
    if (const auto child = FindChild(node, kValue)) Read(read.get(), *read.descriptor(), *child);
    structure = std::move(read);
}

}  // namespace host
