#include "ostrel/registry.h"

#include <algorithm>
#include <cstring>

#include "tuva/windows/registry.h"
#include "winapi/base.h"

namespace ost {
namespace {

using tuva::windows::RegKey;

constexpr std::uint8_t kSignature[] = {'V', 'X', 's', 'w'};
// Enough for every record that clients can send (`kBlobLevels`): each of its levels takes up to two keys,
// below the keys of its profile.
constexpr int kRegistryLevels = 256;

std::u16string_view TakeName(std::u16string_view& path) {
    const std::size_t end = std::min(path.find(u'\\'), path.size());
    const std::u16string_view name = path.substr(0, end);
    path.remove_prefix(std::min(end + 1, path.size()));
    return name;
}

template <class Items>
auto FindNamed(Items& items, std::u16string_view name) {
    return std::find_if(items.begin(), items.end(),
                        [&](const auto& item) { return Compare(item.name, name, kIgnoreCase) == 0; });
}

error_t ErrorOf(tuva::result_t result) {
    return result == tuva::eFileNotFound ? eKeyNotFound : ost_tuva::TuvaResultToOstrelError(result);
}
error_t ErrorOf(winapi::LSTATUS status) {
    return ErrorOf(tuva::windows::ResultCodeFromSystemError(static_cast<std::uint32_t>(status)));
}

error_t OpenSystemKey(winapi::HKEY parent, std::u16string_view path, RegKey& key) {
    return ErrorOf(key.OpenForRead(parent, path));
}

ValueType TypeOfSystemValue(winapi::DWORD type) {
    switch (type) {
        case winapi::REG_DWORD:
            return ValueType::UInt32;
        case winapi::REG_QWORD:
            return ValueType::UInt64;
        case winapi::REG_SZ:
        case winapi::REG_EXPAND_SZ:
            return ValueType::Wide;
        default:
            return ValueType::Bytes;
    }
}

constexpr std::size_t kLongestName = 16384;

// `list` is RegEnumValueW or RegEnumKeyExW. Skips names that disappear meanwhile.
template <class List, class Read>
error_t ForEachName(List list, winapi::HKEY source, Read read) {
    std::u16string name(kLongestName, 0);
    for (winapi::DWORD i = 0;; ++i) {
        winapi::DWORD size = kLongestName;
        const winapi::LSTATUS status =
            list(source, i, name.data(), &size, nullptr, nullptr, nullptr, nullptr);
        if (status == static_cast<winapi::LSTATUS>(winapi::ERROR_NO_MORE_ITEMS)) return sOk;
        if (status) return ErrorOf(status);
        const error_t error = read(std::u16string_view(name.data(), size));
        if (Failed(error) && error != eKeyNotFound) return error;
    }
}

error_t ReadSystemValue(winapi::HKEY source, std::u16string_view name, RegistryKey& key) {
    tuva::windows::RegValue value;
    if (const winapi::LSTATUS status = tuva::windows::ReadRegistryValue(source, name, value))
        return ErrorOf(status);
    const ValueType type = TypeOfSystemValue(value.type);
    const bool closed = type == ValueType::Wide && value.bytes.ends_with(std::string_view("\0\0", 2));
    key.values.emplace_back(name, type, value.bytes.data(), value.bytes.size() - (closed ? 2 : 0));
    return sOk;
}

error_t ReadSystemBranch(winapi::HKEY source, RegistryKey& key, int levels) {
    if (levels == 0) return eInvalidSize;
    const error_t values = ForEachName(&winapi::RegEnumValueW, source, [&](std::u16string_view name) {
        return ReadSystemValue(source, name, key);
    });
    if (Failed(values)) return values;
    return ForEachName(&winapi::RegEnumKeyExW, source, [&](std::u16string_view name) {
        RegKey opened;
        if (const error_t error = OpenSystemKey(source, name, opened); Failed(error)) return error;
        RegistryKey& child = key.keys.emplace_back();
        child.name = name;
        return ReadSystemBranch(opened.get(), child, levels - 1);
    });
}

}  // namespace

RegistryValue::RegistryValue(std::u16string_view valueName, ValueType valueType, const void* bytes,
                             std::size_t size)
    : name(valueName), type(valueType), data(size) {
    if (size) std::memcpy(data.data(), bytes, size);
}

std::optional<std::uint64_t> RegistryValue::Number() const {
    if (type != ValueType::UInt32 && type != ValueType::UInt64 && type != ValueType::Bool32) return {};
    std::uint64_t number = 0;
    if (data.empty() || data.size() > sizeof(number)) return {};
    std::memcpy(&number, data.data(), data.size());
    return number;
}

std::optional<String> RegistryValue::Text() const {
    if (type != ValueType::Wide && type != ValueType::Narrow) return {};
    String text;
    const CodePage page = type == ValueType::Wide ? CodePage::Utf16 : CodePage::Narrow;
    if (!data.empty() && Failed(text.Assign(data.data(), page, data.size()))) return {};
    return text;
}

const RegistryKey* RegistryKey::Find(std::u16string_view path) const {
    const RegistryKey* key = this;
    while (!path.empty()) {
        const auto child = FindNamed(key->keys, TakeName(path));
        if (child == key->keys.end()) return nullptr;
        key = &*child;
    }
    return key;
}

RegistryKey& RegistryKey::Create(std::u16string_view path) {
    RegistryKey* key = this;
    while (!path.empty()) {
        const std::u16string_view childName = TakeName(path);
        auto child = FindNamed(key->keys, childName);
        if (child == key->keys.end()) {
            key->keys.emplace_back().name = childName;
            child = key->keys.end() - 1;
        }
        key = &*child;
    }
    return *key;
}

bool RegistryKey::Delete(std::u16string_view path) {
    const std::size_t parentEnd = path.rfind(u'\\');
    const bool direct = parentEnd == path.npos;
    RegistryKey* const parent = direct ? this : Find(path.substr(0, parentEnd));
    if (!parent) return false;
    const auto child = FindNamed(parent->keys, direct ? path : path.substr(parentEnd + 1));
    if (child == parent->keys.end()) return false;
    parent->keys.erase(child);
    return true;
}

const RegistryValue* RegistryKey::FindValue(std::u16string_view valueName) const {
    const auto value = FindNamed(values, valueName);
    return value == values.end() ? nullptr : &*value;
}

void RegistryKey::SetValue(RegistryValue value) {
    const auto old = FindNamed(values, value.name);
    if (old == values.end()) {
        values.push_back(std::move(value));
    } else {
        *old = std::move(value);
    }
}

bool RegistryKey::DeleteValue(std::u16string_view valueName) {
    const auto value = FindNamed(values, valueName);
    if (value == values.end()) return false;
    values.erase(value);
    return true;
}

String KeyNameOf(std::u16string_view name) {
    String keyName(name.empty() ? u".DEFAULT" : name.substr(0, kLongestKeyName));
    std::ranges::replace(keyName, u'\\', u'/');
    return keyName;
}

error_t OpenRegistry(std::span<const std::uint8_t> bytes, RegistryKey& root) {
    if (bytes.size() < sizeof(kSignature) || std::memcmp(bytes.data(), kSignature, sizeof(kSignature)) != 0)
        return eInvalidType;
    SerializablePtr read(std::make_unique<RegistryKey>());
    if (const error_t error = Deserialize(read, bytes.subspan(sizeof(kSignature)), kRegistryLevels);
        Failed(error))
        return error;
    RegistryKey* const key = read.As<RegistryKey>();
    if (!key) return eInvalidType;
    root = std::move(*key);
    return sOk;
}

error_t SaveRegistry(const RegistryKey& root, Blob& bytes) {
    Blob image;
    if (const error_t error = Serialize(root, image, kRegistryLevels); Failed(error)) return error;
    image.insert(image.begin(), std::begin(kSignature), std::end(kSignature));
    bytes.swap(image);
    return sOk;
}

error_t ReadSystemRegistry(std::u16string_view path, RegistryKey& root) {
    const std::u16string_view rootName = TakeName(path);
    const winapi::HKEY rootKey = rootName == u"HKEY_LOCAL_MACHINE"  ? winapi::HKEY_LOCAL_MACHINE
                                 : rootName == u"HKEY_CURRENT_USER" ? winapi::HKEY_CURRENT_USER
                                 : rootName == u"HKEY_CLASSES_ROOT" ? winapi::HKEY_CLASSES_ROOT
                                                                    : winapi::HKEY{};
    RegKey key;
    if (const error_t error = OpenSystemKey(rootKey, path, key); Failed(error)) return error;
    RegistryKey read;
    if (const error_t error = ReadSystemBranch(key.get(), read, kRegistryLevels); Failed(error)) return error;
    root = std::move(read);
    return sOk;
}

}  // namespace ost
