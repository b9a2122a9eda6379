// Registries of the older framework: a tree of keys with typed values, in memory. They carry old settings,
// imports and exports, and what the task manager stores.
#pragma once

#include <optional>

#include "ostrel/blob.h"
#include "ostrel/record_info.h"
#include "ostrel/string.h"

namespace ost {

struct cProfileEx;

// Numbers are stored as UInt32, UInt64 or Bool32, texts as Wide or Narrow, anything else as Bytes.
struct RegistryValue : Record<RegistryValue, HashName("RegistryValue")> {
    RegistryValue() = default;
    RegistryValue(std::u16string_view valueName, ValueType valueType, const void* bytes, std::size_t size);
    RegistryValue(std::u16string_view valueName, std::uint32_t number)
        : RegistryValue(valueName, ValueType::UInt32, &number, sizeof(number)) {}
    RegistryValue(std::u16string_view valueName, std::u16string_view text)
        : RegistryValue(valueName, ValueType::Wide, text.data(), text.size() * sizeof(char16_t)) {}

    std::optional<std::uint64_t> Number() const;  // none when it is no number
    std::optional<String> Text() const;

    String name;
    ValueType type = ValueType::None;
    Blob data;
    OST_RECORD(RegistryValue, name, type, data)
};

// Paths join names with '\'. Names are compared without case. Creating and deleting moves other keys of the
// same parent, so references to them end.
struct RegistryKey : Record<RegistryKey, HashName("RegistryKey")> {
    const RegistryKey* Find(std::u16string_view path) const;  // null when it is missing
    RegistryKey* Find(std::u16string_view path) {
        return const_cast<RegistryKey*>(std::as_const(*this).Find(path));
    }
    RegistryKey& Create(std::u16string_view path);  // or finds it
    bool Delete(std::u16string_view path);          // with everything below

    const RegistryValue* FindValue(std::u16string_view valueName) const;
    void SetValue(RegistryValue value);  // replaces one of the same name
    bool DeleteValue(std::u16string_view valueName);

    String name;
    tuva::vector_t<RegistryValue> values;
    tuva::vector_t<RegistryKey> keys;
    OST_RECORD(RegistryKey, name, values, keys)
};

inline constexpr std::size_t kLongestKeyName = 255;
// The key of a profile or named record. Its name may come from a client, and be anything: a backslash becomes
// '/', no name ".DEFAULT", and a long one is cut.
String KeyNameOf(std::u16string_view name);

// The stored form begins with "VXsw". Damaged bytes leave the key as it was.
error_t OpenRegistry(std::span<const std::uint8_t> bytes, RegistryKey& root);
error_t SaveRegistry(const RegistryKey& root, Blob& bytes);
// A copy of a branch of the Windows registry, by a path such as "HKEY_LOCAL_MACHINE\Software\X". One of more
// than 256 levels gives 0x8000005C.
error_t ReadSystemRegistry(std::u16string_view path, RegistryKey& root);

// Fields are values under their names, embedded and held records child keys, elements of vectors "0000",
// "0001" and so on, those of NamedRecords their names. Fields that are missing in the key keep their value.
enum class ReadFields { All, Plain };  // plain: no records but the bases
error_t ReadRecord(Serializable& record, const RegistryKey& key, ReadFields fields = ReadFields::All);
void WriteRecord(const Serializable& record, RegistryKey& key);

// The same with the record's type beside its fields. One of another type takes the place of what is held.
error_t ReadHeld(SerializablePtr& held, const RegistryKey& key);
void WriteHeld(const Serializable& record, RegistryKey& key);

// Replaces the elements of a vector field by those below its key. From a gap in the numbers on they stay
// fresh; held records are taken in their order, whatever they are called.
error_t ReadElements(const FieldInfo& field, void* vector, const RegistryKey& key);

// A profile stands under its name, its settings in "settings" and its children in "profiles" below.
error_t ReadProfile(cProfileEx& profile, const RegistryKey& key);
void WriteProfile(const cProfileEx& profile, RegistryKey& parent);

// The registry of a settings file, in the layout that all versions of the product read: the key of a profile
// holds the fields of its configuration, its "type" and its "profiles". `version` is like "21.26".
RegistryKey MakeSettingsRegistry(const cProfileEx& product, std::u16string_view version,
                                 std::u16string_view productType);

}  // namespace ost
