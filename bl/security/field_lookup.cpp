#include "field_lookup.h"

#include <queue>

#include "tuva/text.h"

namespace huxwend_common::secure_desktop {
namespace {

struct SerStructTraverser {
    const std::byte* instance;
    const tuva::SerObjDescriptor* descriptor;
};

struct Field {
    bool IsEmbeddedStructure() const { return info->flags == tuva::kStructureField; }  // false for lists
    bool IsBool() const {
        return info->flags == 0 && info->type == static_cast<std::uint32_t>(tuva::FieldType::Bool);
    }
    SerStructTraverser Embedded() const {
        tuva::Check(info->structure != nullptr);
        return {value, &info->structure()};
    }

    const tuva::SerObjFieldInfo* info;
    const std::byte* value;
};

const tuva::SerObjDescriptor* GetDescriptor(tuva::IServiceLocator& locator, tuva::SerId id) {
    const tuva::SerObjDescriptor* descriptor = nullptr;
    tuva::Check(tuva::Get<tuva::IMetaInfoProvider>(locator)->GetMetaInfo(id, &descriptor));
    tuva::Check(descriptor != nullptr);
    return descriptor;
}

std::optional<Field> FindField(SerStructTraverser outermost, std::string_view name) {
    for (std::queue<SerStructTraverser> open({outermost}); !open.empty(); open.pop()) {
        const SerStructTraverser structure = open.front();
        for (const tuva::SerObjFieldInfo& info : structure.descriptor->fields) {
            const Field field{&info, structure.instance + info.offset};
            if (info.name == name) return field;
            if (field.IsEmbeddedStructure()) open.push(field.Embedded());
        }
    }
    return std::nullopt;
}

}  // namespace

bool GetBoolField(tuva::IServiceLocator& locator, std::string_view name, SettingsReference structure) {
    auto field = FindField(
        {static_cast<const std::byte*>(structure.instance), GetDescriptor(locator, structure.id)}, name);
    if (field && field->IsEmbeddedStructure()) field = FindField(field->Embedded(), "VXOSTSS_Val");
    return field && field->IsBool() && *reinterpret_cast<const bool*>(field->value);
}

const void* CheckType(SettingsReference structure, tuva::SerId expected) {
    if (structure.id == expected) return structure.instance;
    const auto hex = [](tuva::SerId id) {
        return tuva::ToString(static_cast<std::uint32_t>(id), {.base = 16});
    };
    throw tuva::CheckResultFailedException(tuva::eInvalidType)
        << "invalid type 0x" << hex(structure.id) << ", expected type 0x" << hex(expected);
}

}  // namespace huxwend_common::secure_desktop
