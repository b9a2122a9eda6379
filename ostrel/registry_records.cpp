// Records at keys of a registry.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "ostrel/records/profile.h"
#include "ostrel/registry.h"

namespace ost {
namespace {

constexpr char16_t kTypeValue[] = u"iid";  // beside the fields of a held record

String ElementName(std::size_t index) {
    char name[24];
    return String(std::string_view(name, std::snprintf(name, sizeof(name), "%04zu", index)));
}

void* ElementAt(const FieldInfo& field, const void* vector, std::size_t index) {
    void* element;
    tuva::Check(field.elements->GetItem(const_cast<void*>(vector), index, &element));
    return element;
}

ValueType StoredType(ValueType type) {
    switch (type) {
        case ValueType::UInt64:
        case ValueType::Int64:
            return ValueType::UInt64;
        case ValueType::Bool:
            return ValueType::Bool32;
        default:
            return ValueType::UInt32;
    }
}

RegistryValue StoredValue(const FieldInfo& field, std::u16string_view name, const void* value) {
    switch (field.type) {
        case ValueType::Bytes: {
            const auto& bytes = *static_cast<const Blob*>(value);
            return {name, ValueType::Bytes, bytes.data(), bytes.size()};
        }
        case ValueType::String:
            return {name, *static_cast<const String*>(value)};
        case ValueType::String16:
            return {name, *static_cast<const tuva::string16_t*>(value)};
        case ValueType::String8: {
            const auto& text = *static_cast<const tuva::string8_t*>(value);
            return {name, ValueType::Narrow, text.data(), text.size()};
        }
        default: {
            std::uint64_t number = 0;
            std::memcpy(&number, value, SizeOf(field.type));
            const ValueType type = StoredType(field.type);
            return {name, type, &number, SizeOf(type)};
        }
    }
}

void WriteFields(const RecordInfo& info, const Serializable& record, RegistryKey& key);

void WriteHeld(const SerializablePtr& held, const String& name, RegistryKey& parent) {
    parent.Delete(name);
    if (!held) return;
    RegistryKey& key = parent.Create(name);
    key.SetValue({kTypeValue, static_cast<std::uint32_t>(held->GetTypeId())});
    WriteRecord(*held, key);
}

void WriteValue(const FieldInfo& field, const String& name, const void* value, RegistryKey& key) {
    if (field.flags & kHeldField) {
        WriteHeld(*static_cast<const SerializablePtr*>(value), name, key);
    } else if (field.IsRecord()) {
        WriteFields(field.record(), *static_cast<const Serializable*>(value), key.Create(name));
    } else {
        key.SetValue(StoredValue(field, name, value));
    }
}

void WriteFields(const RecordInfo& info, const Serializable& record, RegistryKey& key) {
    for (const FieldInfo& field : info.fields) {
        const void* const value = field.In(record);
        const String name{std::string_view(field.name)};
        if (field.flags & kBaseField) {
            WriteFields(field.record(), record, key);
        } else if (field.elements) {
            key.Delete(name);
            RegistryKey& elements = key.Create(name);
            std::size_t count;
            tuva::Check(field.elements->GetSize(value, &count));
            for (std::size_t i = 0; i < count; ++i)
                WriteValue(field, ElementName(i), ElementAt(field, value, i), elements);
        } else {
            WriteValue(field, name, value, key);
        }
    }
}

// What is stored in another form than the field takes is passed over, as if it were missing.
void ReadPlain(const FieldInfo& field, const RegistryValue& stored, void* value) {
    if (const std::size_t size = SizeOf(field.type)) {
        const std::optional<std::uint64_t> number = stored.Number();
        if (!number) return;
        if (field.type == ValueType::Bool) {
            *static_cast<bool*>(value) = *number != 0;
        } else if (size == sizeof(*number) || *number >> (8 * size) == 0) {
            std::memcpy(value, &*number, size);
        }
        return;
    }
    if (field.type == ValueType::Bytes) {
        if (stored.type == ValueType::Bytes) *static_cast<Blob*>(value) = stored.data;
        return;
    }
    const std::optional<String> text = stored.Text();
    if (!text) return;
    if (field.type == ValueType::String) static_cast<String*>(value)->assign(*text);
    if (field.type == ValueType::String16) static_cast<tuva::string16_t*>(value)->assign(*text);
    if (field.type == ValueType::String8) static_cast<tuva::string8_t*>(value)->assign(ToUtf8(*text));
}

error_t ReadFieldsOf(const RecordInfo& info, Serializable& record, const RegistryKey& key, ReadFields which);

error_t ReadHeld(const RegistryKey& key, SerializablePtr& held) {
    if (const RegistryValue* const type = key.FindValue(kTypeValue)) {
        const TypeId id{static_cast<std::uint32_t>(type->Number().value_or(0))};
        if (!held || held->GetTypeId() != id)
            if (const error_t error = held.Create(id); Failed(error)) return error;
    }
    return held ? ReadRecord(*held, key) : sOk;
}

error_t ReadValue(const FieldInfo& field, const String& name, void* value, const RegistryKey& key) {
    if (!field.IsRecord()) {
        const RegistryValue* const stored = key.FindValue(name);
        if (!stored) return eKeyNotFound;
        ReadPlain(field, *stored, value);
        return sOk;
    }
    const RegistryKey* const child = key.Find(name);
    if (!child) return eKeyNotFound;
    if (field.flags & kHeldField) return ReadHeld(*child, *static_cast<SerializablePtr*>(value));
    return ReadFieldsOf(field.record(), *static_cast<Serializable*>(value), *child, ReadFields::All);
}

error_t ReadElements(const FieldInfo& field, const RegistryKey& elements, void* vector) {
    const std::size_t count = field.IsRecord() ? elements.keys.size() : elements.values.size();
    tuva::Check(field.elements->Resize(vector, 0));
    tuva::Check(field.elements->Resize(vector, count));
    for (std::size_t i = 0; i < count; ++i) {
        const error_t error = ReadValue(field, ElementName(i), ElementAt(field, vector, i), elements);
        if (error == eKeyNotFound) return sOk;  // the rest stays fresh
        if (Failed(error)) return error;
    }
    return sOk;
}

error_t ReadFieldsOf(const RecordInfo& info, Serializable& record, const RegistryKey& key, ReadFields which) {
    for (const FieldInfo& field : info.fields) {
        void* const value = field.In(record);
        const String name{std::string_view(field.name)};
        error_t error = sOk;
        if (field.flags & kBaseField) {
            error = ReadFieldsOf(field.record(), record, key, which);
        } else if (which == ReadFields::Plain && (field.elements || field.IsRecord())) {
            continue;
        } else if (field.elements) {
            if (const RegistryKey* const elements = key.Find(name))
                error = ReadElements(field, *elements, value);
        } else {
            error = ReadValue(field, name, value, key);
        }
        if (Failed(error) && error != eKeyNotFound) return error;
    }
    return sOk;
}

}  // namespace

error_t ReadRecord(Serializable& record, const RegistryKey& key, ReadFields fields) {
    return ReadFieldsOf(record.GetInfo(), record, key, fields);
}

void WriteRecord(const Serializable& record, RegistryKey& key) {
    WriteFields(record.GetInfo(), record, key);
}

error_t ReadProfile(cProfileEx& profile, const RegistryKey& key) {
    if (const error_t error = ReadRecord(profile, key); Failed(error)) return error;
    if (const RegistryKey* const settings = key.Find(u"settings"))
        if (const error_t error = ReadHeld(*settings, profile.cfg.settings); Failed(error)) return error;
    const RegistryKey* const children = key.Find(u"profiles");
    if (!children) return sOk;
    for (const RegistryKey& child : children->keys)
        if (const error_t error = ReadProfile(profile.children.emplace_back(), child); Failed(error))
            return error;
    return sOk;
}

void WriteProfile(const cProfileEx& profile, RegistryKey& parent) {
    String name = profile.name;  // from a client, perhaps: one key, not a path
    std::ranges::replace(name, u'\\', u'/');
    RegistryKey& key = parent.keys.emplace_back();
    key.name = std::move(name);
    cProfileEx own = profile;
    own.children.clear();
    const SerializablePtr settings = std::exchange(own.cfg.settings, {});
    WriteRecord(own, key);
    WriteHeld(settings, u"settings", key);
    if (profile.children.empty()) return;
    RegistryKey& children = key.Create(u"profiles");
    for (const cProfileEx& child : profile.children) WriteProfile(child, children);
}

}  // namespace ost
