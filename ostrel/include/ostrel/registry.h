// Registries of the older framework: trees of keys with typed values, in memory. They contain old, imported,
// and exported settings, and the task manager's data.
#pragma once

#include <optional>

#include "ostrel/blob.h"
#include "ostrel/record_info.h"
#include "ostrel/string.h"

namespace ost {

struct cProfileEx;

// Numbers are stored as UInt32, UInt64, or Bool32, strings as Wide or Narrow, and everything else as Bytes.
struct RegistryValue : Record<RegistryValue, HashName("RegistryValue")> {
    RegistryValue() = default;
    RegistryValue(std::u16string_view valueName, ValueType valueType, const void* bytes, std::size_t size);
    RegistryValue(std::u16string_view valueName, std::uint32_t number)
        : RegistryValue(valueName, ValueType::UInt32, &number, sizeof(number)) {}
    RegistryValue(std::u16string_view valueName, std::u16string_view text)
        : RegistryValue(valueName, ValueType::Wide, text.data(), text.size() * sizeof(char16_t)) {}

    std::optional<std::uint64_t> Number() const;  // empty if it isn't a number
    std::optional<String> Text() const;

    String name;
    ValueType type = ValueType::None;
    Blob data;
    OST_RECORD(RegistryValue, name, type, data)
};

// Paths separate names with '\'. Names are compared without case. Creating or deleting a key invalidates
// references to other keys of the same parent.
struct RegistryKey : Record<RegistryKey, HashName("RegistryKey")> {
    const RegistryKey* Find(std::u16string_view path) const;  // null if it is missing
    RegistryKey* Find(std::u16string_view path) {
        return const_cast<RegistryKey*>(std::as_const(*this).Find(path));
    }
    RegistryKey& Create(std::u16string_view path);  // or returns the existing key
    bool Delete(std::u16string_view path);          // including all subkeys

    const RegistryValue* FindValue(std::u16string_view valueName) const;
    void SetValue(RegistryValue value);  // replaces a value with the same name
    bool DeleteValue(std::u16string_view valueName);

    String name;
    tuva::vector_t<RegistryValue> values;
    tuva::vector_t<RegistryKey> keys;
    OST_RECORD(RegistryKey, name, values, keys)
};

inline constexpr std::size_t kLongestKeyName = 255;
// Returns the key name for a profile or named record. Clients can choose any name: backslashes become '/', an
// empty name becomes ".DEFAULT", and long names are cut.
String KeyNameOf(std::u16string_view name);

// Stored registries begin with "VXsw". Damaged bytes leave `root` unchanged.
error_t OpenRegistry(std::span<const std::uint8_t> bytes, RegistryKey& root);
error_t SaveRegistry(const RegistryKey& root, Blob& bytes);
// Copies a branch of the Windows registry, such as "HKEY_LOCAL_MACHINE\Software\X". Returns 0x8000005C if it
// has more than 256 levels.
error_t ReadSystemRegistry(std::u16string_view path, RegistryKey& root);

// Fields are stored as values, records as subkeys, and elements of vectors as "0000", "0001", and so on
// (NamedRecords under their names). Fields that are missing in the key keep their value.
enum class ReadFields { All, Plain };  // Plain skips records, except bases
error_t ReadRecord(Serializable& record, const RegistryKey& key, ReadFields fields = ReadFields::All);
void WriteRecord(const Serializable& record, RegistryKey& key);

// The same with the record's type stored next to its fields. If `held` has another type, a new record
// replaces it.
error_t ReadHeld(SerializablePtr& held, const RegistryKey& key);
void WriteHeld(const Serializable& record, RegistryKey& key);

// Replaces the elements of a vector field with those in its key. From a gap in the numbers on, elements keep
// their defaults. Held records are read in order, whatever their names are.
error_t ReadElements(const FieldInfo& field, void* vector, const RegistryKey& key);

// A profile is stored under its name, with its settings in "settings" and its children in "profiles".
error_t ReadProfile(cProfileEx& profile, const RegistryKey& key);
void WriteProfile(const cProfileEx& profile, RegistryKey& parent);

// Creates the registry of a settings file, in the layout that imports and upgrades read: the key of a profile
// contains the fields of its configuration, "type", and "profiles". `version` is like "21.26".
RegistryKey MakeSettingsRegistry(const cProfileEx& product, std::u16string_view version,
                                 std::u16string_view productType);

}  // namespace ost
