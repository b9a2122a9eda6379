// Reads and writes records in registry keys.
#include <cstdio>
#include <cstring>

#include "ostrel/members.h"
#include "ostrel/records/profile.h"
#include "ostrel/registry.h"
#include "tuva/text.h"

namespace ost {
namespace {

constexpr char16_t kTypeValue[] = u"iid";  // stored next to the fields of a held record

String ElementName(std::size_t index) {
    char name[24];
    return String(std::string_view(name, std::snprintf(name, sizeof(name), "%04zu", index)));
}

RegistryKey& Append(RegistryKey& parent, String name) {
    RegistryKey& key = parent.keys.emplace_back();
    key.name = std::move(name);
    return key;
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

void ReplaceHeld(const SerializablePtr& held, const String& name, RegistryKey& parent) {
    parent.Delete(name);
    if (held) WriteHeld(*held, Append(parent, name));
}

// `key` must be empty, so that elements can be appended without a search.
void WriteElements(const FieldInfo& field, const void* vector, RegistryKey& key) {
    for (std::size_t i = 0, count = field.CountOf(vector); i < count; ++i) {
        const void* const element = field.ElementOf(vector, i);
        if (!field.IsRecord()) {
            key.values.push_back(StoredValue(field, ElementName(i), element));
        } else if (!(field.flags & kHeldField)) {
            WriteRecord(*static_cast<const Serializable*>(element), Append(key, ElementName(i)));
        } else if (const auto& held = *static_cast<const SerializablePtr*>(element)) {
            const auto* const named = field.type == ValueType::NamedRecord ? held.As<NamedRecord>() : nullptr;
            WriteHeld(*held, Append(key, named ? KeyNameOf(named->name) : ElementName(i)));
        }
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
            WriteElements(field, value, Append(key, name));
        } else if (field.flags & kHeldField) {
            ReplaceHeld(*static_cast<const SerializablePtr*>(value), name, key);
        } else if (field.IsRecord()) {
            WriteRecord(*static_cast<const Serializable*>(value), key.Create(name));
        } else {
            key.SetValue(StoredValue(field, name, value));
        }
    }
}

void WriteConfigurations(const cProfileEx& profile, RegistryKey& parent) {
    RegistryKey& key = Append(parent, KeyNameOf(profile.name));
    WriteRecord(profile.cfg, key);
    key.SetValue({u"type", profile.type});
    if (profile.children.empty()) return;
    RegistryKey& children = Append(key, u"profiles");
    for (const cProfileEx& child : profile.children) WriteConfigurations(child, children);
}

// Ignores values whose type doesn't fit the field, as if they were missing.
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

// Returns the keys or values "0000", "0001", and so on, up to the first gap.
template <class Item>
std::vector<const Item*> Numbered(const tuva::vector_t<Item>& items) {
    std::vector<const Item*> numbered(items.size());
    for (const Item& item : items) {
        const auto number = tuva::text::LeadingNumber<std::uint32_t>(item.name);
        if (number < numbered.size() && !numbered[number] && item.name == ElementName(number))
            numbered[number] = &item;
    }
    numbered.erase(std::ranges::find(numbered, nullptr), numbered.end());
    return numbered;
}

// On failure, keeps the elements that were already read.
error_t ReadHeldElements(const FieldInfo& field, void* vector, const RegistryKey& key) {
    field.Refill(vector, 0);
    for (std::size_t i = 0; i < key.keys.size(); ++i) {
        SerializablePtr held;
        if (field.type == ValueType::NamedRecord) {
            held = std::make_unique<NamedRecord>();
            held.As<NamedRecord>()->name = key.keys[i].name;
        }
        if (const error_t error = ReadHeld(held, key.keys[i]); Failed(error)) return error;
        if (!held) return eInvalidType;
        tuva::Check(field.elements->Resize(vector, i + 1));
        *static_cast<SerializablePtr*>(field.ElementOf(vector, i)) = std::move(held);
    }
    return sOk;
}

error_t ReadField(const FieldInfo& field, void* value, const RegistryKey& key) {
    const String name{std::string_view(field.name)};
    if (!field.elements && !field.IsRecord()) {
        if (const RegistryValue* const stored = key.FindValue(name)) ReadPlain(field, *stored, value);
        return sOk;
    }
    const RegistryKey* const child = key.Find(name);
    if (!child) return sOk;
    if (field.elements) return ReadElements(field, value, *child);
    if (field.flags & kHeldField) return ReadHeld(*static_cast<SerializablePtr*>(value), *child);
    return ReadRecord(*static_cast<Serializable*>(value), *child);
}

error_t ReadFieldsOf(const RecordInfo& info, Serializable& record, const RegistryKey& key, ReadFields which) {
    for (const FieldInfo& field : info.fields) {
        error_t error = sOk;
        if (field.flags & kBaseField) {
            error = ReadFieldsOf(field.record(), record, key, which);
        } else if (!(field.flags & kUnreadField) && (which == ReadFields::All || !field.IsRecord())) {
            error = ReadField(field, field.In(record), key);
        }
        if (Failed(error)) return error;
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

error_t ReadHeld(SerializablePtr& held, const RegistryKey& key) {
    if (const RegistryValue* const type = key.FindValue(kTypeValue)) {
        const TypeId id{static_cast<std::uint32_t>(type->Number().value_or(0))};
        if (!held || held->GetTypeId() != id)
            if (const error_t error = held.Create(id); Failed(error)) return error;
    }
    return held ? ReadRecord(*held, key) : sOk;
}

void WriteHeld(const Serializable& record, RegistryKey& key) {
    key.SetValue({kTypeValue, static_cast<std::uint32_t>(record.GetTypeId())});
    WriteRecord(record, key);
}

error_t ReadElements(const FieldInfo& field, void* vector, const RegistryKey& key) {
    if (field.flags & kHeldField) return ReadHeldElements(field, vector, key);
    std::size_t index = 0;
    if (!field.IsRecord()) {
        field.Refill(vector, key.values.size());
        for (const RegistryValue* stored : Numbered(key.values))
            ReadPlain(field, *stored, field.ElementOf(vector, index++));
        return sOk;
    }
    field.Refill(vector, key.keys.size());
    for (const RegistryKey* stored : Numbered(key.keys)) {
        auto& element = *static_cast<Serializable*>(field.ElementOf(vector, index++));
        if (const error_t error = ReadRecord(element, *stored); Failed(error)) return error;
    }
    return sOk;
}

error_t ReadProfile(cProfileEx& profile, const RegistryKey& key) {
    if (const error_t error = ReadRecord(profile, key); Failed(error)) return error;
    if (const RegistryKey* const settings = key.Find(u"settings"))
        if (const error_t error = ReadHeld(profile.cfg.settings, *settings); Failed(error)) return error;
    const RegistryKey* const children = key.Find(u"profiles");
    if (!children) return sOk;
    for (const RegistryKey& child : children->keys)
        if (const error_t error = ReadProfile(profile.children.emplace_back(), child); Failed(error))
            return error;
    return sOk;
}

void WriteProfile(const cProfileEx& profile, RegistryKey& parent) {
    RegistryKey& key = Append(parent, KeyNameOf(profile.name));
    cProfileEx own;
    static_cast<cProfile&>(own) = profile;
    own.entries = profile.entries;
    const SerializablePtr settings = std::exchange(own.cfg.settings, {});
    WriteRecord(own, key);
    ReplaceHeld(settings, u"settings", key);
    if (profile.children.empty()) return;
    RegistryKey& children = key.Create(u"profiles");
    for (const cProfileEx& child : profile.children) WriteProfile(child, children);
}

RegistryKey MakeSettingsRegistry(const cProfileEx& product, std::u16string_view version,
                                 std::u16string_view productType) {
    RegistryKey root;
    root.SetValue({u"ProductType", productType});
    WriteConfigurations(product, root);
    root.keys.front().Create(u"settings").SetValue({u"SettingsVersion", version});
    return root;
}

}  // namespace ost
