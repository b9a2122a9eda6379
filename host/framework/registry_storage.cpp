#include "host/framework/registry_storage.h"

#include <cstring>

#include "host/framework/store.h"
#include "tree.h"
#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/registry.h"
#include "winapi/base.h"

namespace host {

using namespace tuva;
using windows::RegKey;
using windows::RegValue;

namespace {

constexpr winapi::DWORD kAccess = winapi::KEY_READ | winapi::KEY_WRITE;

// Returns `missing` if the key or value doesn't exist.
result_t ToResult(winapi::LSTATUS error, result_t missing) {
    switch (static_cast<winapi::DWORD>(error)) {
        case winapi::ERROR_FILE_NOT_FOUND:
            return missing;
        case winapi::ERROR_NO_MORE_ITEMS:
            return eOutOfRange;
        case winapi::ERROR_KEY_DELETED:
            return eNotFound;
        default:
            return windows::ResultCodeFromSystemError(static_cast<std::uint32_t>(error));
    }
}

template <class T>
variant_t Number(const RegValue& value) {
    T number;
    if (value.bytes.size() != sizeof(number)) return {};
    std::memcpy(&number, value.bytes.data(), sizeof(number));
    return number;
}

// Returns an empty variant for unsupported types. The registry doesn't store whether numbers are signed.
variant_t FromRegistry(const RegValue& value, bool isSigned) {
    switch (value.type) {
        case winapi::REG_DWORD:
            return isSigned ? Number<std::int32_t>(value) : Number<std::uint32_t>(value);
        case winapi::REG_QWORD:
            return isSigned ? Number<std::int64_t>(value) : Number<std::uint64_t>(value);
        case winapi::REG_SZ:
        case winapi::REG_EXPAND_SZ:
            return string16_t(value.Text().c_str());
        case winapi::REG_BINARY:
            return variant_t::Bytes(value.bytes.begin(), value.bytes.end());
        default:
            return {};
    }
}

string16_t Wide(std::string_view text) {
    return text::Cast<string16_t>(text);
}
string16_t Wide(std::u16string_view text) {
    return string16_t(text);
}

template <class T>
std::string Raw(const T& value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof(value));
}

// Returns REG_NONE if the registry can't store the value.
RegValue ToRegistry(const variant_t& value) {
    RegValue stored;
    VisitVariantType(value.baseType(), [&]<class T>(std::type_identity<T>) {
        const T& held = *value.Get<T>();
        if constexpr (std::is_integral_v<T> && sizeof(T) <= sizeof(std::uint32_t)) {
            stored = {winapi::REG_DWORD, Raw(static_cast<std::uint32_t>(held))};
        } else if constexpr (std::is_integral_v<T> || std::is_same_v<T, DateTime>) {
            stored = {winapi::REG_QWORD, Raw(held)};
        } else if constexpr (std::is_same_v<T, string8_t> || std::is_same_v<T, string16_t>) {
            const string16_t text = Wide(held);
            stored = {winapi::REG_SZ, std::string(reinterpret_cast<const char*>(text.c_str()),
                                                  (text.size() + 1) * sizeof(char16_t))};
        } else if constexpr (std::is_same_v<T, variant_t::Bytes> || std::is_same_v<T, variant_t::Range>) {
            stored = {winapi::REG_BINARY, std::string(held.begin(), held.end())};
        }
    });
    return stored;
}

result_t KeyName(winapi::HKEY key, std::uint32_t index, string16_t& name) {
    char16_t buffer[256];
    winapi::DWORD size = std::size(buffer);
    const auto error = winapi::RegEnumKeyExW(key, index, buffer, &size, nullptr, nullptr, nullptr, nullptr);
    if (!error) name.assign(buffer, size);
    return ToResult(error, ePathNotFound);
}

result_t ValueName(winapi::HKEY key, std::uint32_t index, string16_t& name) {
    string16_t buffer(16384, u'\0');
    winapi::DWORD size = static_cast<winapi::DWORD>(buffer.size());
    const auto error =
        winapi::RegEnumValueW(key, index, buffer.data(), &size, nullptr, nullptr, nullptr, nullptr);
    if (!error) name.assign(buffer, 0, size);
    return ToResult(error, eFileNotFound);
}

using NameAt = result_t (*)(winapi::HKEY, std::uint32_t, string16_t&);

result_t DeleteTree(winapi::HKEY parent, const string16_t& name) {
    {
        RegKey key;
        const result_t opened = key.Open(parent, name, kAccess);
        if (Failed(opened)) return opened == eFileNotFound ? ePathNotFound : opened;
        for (string16_t child; Succeeded(KeyName(key.get(), 0, child));) {
            const result_t deleted = DeleteTree(key.get(), child);
            if (Failed(deleted)) return deleted;
        }
    }
    return ToResult(winapi::RegDeleteKeyW(parent, name.c_str()), ePathNotFound);
}

class RegistryNode final : public Implements<IStorage> {
public:
    RegistryNode(RegKey key, string8_t name) : key_(std::move(key)), name_(std::move(name)) {}

    // Doesn't change `node` on failure.
    static result_t Open(winapi::HKEY parent, const string16_t& path, bool create,
                         InterfacePtr<IStorage>& node) {
        RegKey key;
        const result_t result = create ? key.Create(parent, path, kAccess) : key.Open(parent, path, kAccess);
        if (create && Failed(result)) SayNotStored(result);
        if (Failed(result)) return result == eFileNotFound ? ePathNotFound : result;
        const std::size_t name = path.rfind(u'\\') + 1;
        node = Make<RegistryNode>(std::move(key), text::Utf16ToUtf8(std::u16string_view(path).substr(name)));
        return sOk;
    }

    result_t GetNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Child(name, false, node);
    }
    result_t GetNode(std::uint32_t index, InterfacePtr<IStorage>& node) override {
        node.reset();
        return Guarded(nullptr, [&] {
            string16_t name;
            const result_t result = KeyName(key_.get(), index, name);
            return Succeeded(result) ? Open(key_.get(), name, false, node) : result;
        });
    }
    result_t AppendNode(std::string_view name, InterfacePtr<IStorage>& node) override {
        return Child(name, true, node);
    }
    result_t RemoveNode(std::string_view name) override {
        if (name.empty()) return eInvalidArgument;
        return Guarded(nullptr, [&] { return DeleteTree(key_.get(), Wide(name)); });
    }
    result_t GetNodesCount(std::uint32_t& count) override { return Counted(KeyName, count); }
    result_t GetNodeName(std::uint32_t index, string8_t& name) override {
        return Named(KeyName, index, name);
    }
    result_t GetName(string8_t& name) override {
        return Guarded(nullptr, [&] { name = name_; });
    }

    result_t GetValue(std::string_view name, variant_t& value) override {
        return Guarded(nullptr, [&] { return Read(Wide(name), value); });
    }
    result_t GetValue(std::uint32_t index, variant_t& value) override {
        return Guarded(nullptr, [&] {
            string16_t name;
            const result_t result = ValueName(key_.get(), index, name);
            return Succeeded(result) ? Read(name, value) : result;
        });
    }
    result_t SetValue(std::string_view name, const variant_t& value) override {
        return Guarded(nullptr, [&] {
            const RegValue stored = ToRegistry(value);
            if (stored.type == winapi::REG_NONE) return eInvalidType;
            const auto size = static_cast<winapi::DWORD>(stored.bytes.size());
            const result_t result = ToResult(winapi::RegSetValueExW(key_.get(), Wide(name).c_str(), 0,
                                                                    stored.type, stored.bytes.data(), size),
                                             eFileNotFound);
            if (Failed(result)) SayNotStored(result);
            return result;
        });
    }
    result_t GetValuesCount(std::uint32_t& count) override { return Counted(ValueName, count); }
    result_t GetValueName(std::uint32_t index, string8_t& name) override {
        return Named(ValueName, index, name);
    }
    result_t Flush() override { return sOk; }

private:
    // Rejects an empty name, because it would open this key itself.
    result_t Child(std::string_view name, bool create, InterfacePtr<IStorage>& node) {
        node.reset();
        if (name.empty()) return eInvalidArgument;
        return Guarded(nullptr, [&] { return Open(key_.get(), Wide(name), create, node); });
    }
    result_t Counted(NameAt nameAt, std::uint32_t& count) {
        return Guarded(nullptr, [&] {
            string16_t name;
            std::uint32_t found = 0;
            result_t result = sOk;
            while (Succeeded(result = nameAt(key_.get(), found, name))) ++found;
            if (result != eOutOfRange) return result;
            return count = found, sOk;
        });
    }
    result_t Named(NameAt nameAt, std::uint32_t index, string8_t& name) {
        return Guarded(nullptr, [&] {
            string16_t found;
            const result_t result = nameAt(key_.get(), index, found);
            if (Succeeded(result)) name = text::Utf16ToUtf8(found);
            return result;
        });
    }
    result_t Read(const string16_t& name, variant_t& value) {
        RegValue stored;
        const auto error = windows::ReadRegistryValue(key_.get(), name, stored);
        if (error) return ToResult(error, eFileNotFound);
        const VariantType wanted = value.baseType();
        const bool isSigned = wanted >= VariantType::Int8 && wanted <= VariantType::Int64;
        const variant_t found = FromRegistry(stored, isSigned);
        return found.IsEmpty() ? eInvalidType : Convert(found, false, value);
    }

    const RegKey key_;
    const string8_t name_;
};

result_t OpenPath(std::u16string_view path, bool create, std::initializer_list<std::u16string_view> roots,
                  InterfacePtr<IStorage>& node) {
    node.reset();
    return Guarded(nullptr, [&] {
        for (const std::u16string_view root : roots)
            if (text::StartsWithIgnoreCase(path, root))
                return RegistryNode::Open(winapi::HKEY_LOCAL_MACHINE, string16_t(path.substr(root.size())),
                                          create, node);
        return eInvalidArgument;
    });
}

}  // namespace

result_t RegistryStorageFactory::CreateRegistryStorage(std::string_view path, InterfacePtr<IStorage>& node,
                                                       bool create) {
    string16_t wide;
    const result_t result = text::Utf8ToUtf16(path, wide);
    return Succeeded(result) ? OpenPath(wide, create, {u"hklm\\", u"HKEY_LOCAL_MACHINE\\"}, node) : result;
}

result_t RegistryStorageFactory::OpenKey(std::u16string_view path, InterfacePtr<IStorage>& key) {
    return OpenPath(path, false, {u"HKEY_LOCAL_MACHINE\\"}, key);
}

}  // namespace host
