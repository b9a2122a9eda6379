#include "tuva/windows/registry.h"

#include <cstring>

#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/token.h"
#include "winapi/base.h"

namespace tuva::windows {
namespace {

using winapi::DWORD;
using winapi::LSTATUS;

constexpr LSTATUS kInvalidData = 13;
constexpr LSTATUS kDatatypeMismatch = 1629;

result_t ToResult(LSTATUS error) {
    return ResultCodeFromSystemError(static_cast<std::uint32_t>(error));
}

result_t ToText(const RegValue& value, string16_t& text) {
    if (value.bytes.empty()) return eInvalidSize;
    if (value.type != winapi::REG_SZ && value.type != winapi::REG_EXPAND_SZ) return eInvalidType;
    text = value.Text().c_str();  // ignores everything after the first terminator
    return sOk;
}

// Returns 1 if the root is the same for all users.
result_t MapRootToUserHive(winapi::HKEY root, DWORD access, winapi::HKEY& hive) {
    if (root == winapi::HKEY_CURRENT_USER) return ToResult(winapi::RegOpenCurrentUser(access, &hive));
    if (root != winapi::HKEY_CLASSES_ROOT) return sFalse;
    AccessToken user;
    Check(OpenCurrentThreadToken(user));
    return ToResult(winapi::RegOpenUserClassesRoot(user.get(), 0, access, &hive));
}

}  // namespace

string16_t RegValue::Text() const {
    string16_t text(bytes.size() / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return text;
}

LSTATUS ReadRegistryValue(winapi::HKEY key, std::u16string_view name, RegValue& value) {
    const string16_t terminated(name);
    DWORD size = 128;
    for (;;) {  // the value may grow between two calls
        value.bytes.resize(size);
        const LSTATUS error = winapi::RegQueryValueExW(key, terminated.c_str(), nullptr, &value.type,
                                                       value.bytes.data(), &size);
        if (error == static_cast<LSTATUS>(winapi::ERROR_MORE_DATA)) continue;
        value.bytes.resize(error ? 0 : size);
        return error;
    }
}

result_t RegKey::Open(winapi::HKEY root, std::u16string_view path, DWORD access, bool ofUser) {
    RegKey hive;
    if (ofUser && MapRootToUserHive(root, access, hive.key_) == sOk) root = hive.key_;
    winapi::HKEY opened;
    const LSTATUS error = winapi::RegOpenKeyExW(root, string16_t(path).c_str(), 0, access, &opened);
    Close();
    if (!error) key_ = opened;
    return ToResult(error);
}

result_t RegKey::Create(winapi::HKEY root, std::u16string_view path, DWORD access) {
    winapi::HKEY created;
    const LSTATUS error = winapi::RegCreateKeyExW(root, string16_t(path).c_str(), 0, nullptr, 0, access,
                                                  nullptr, &created, nullptr);
    Close();
    if (!error) key_ = created;
    return ToResult(error);
}

void RegKey::Close() {
    if (key_ != winapi::HKEY{}) winapi::RegCloseKey(std::exchange(key_, {}));
}

result_t RegKey::QueryString(std::u16string_view name, string16_t& text, bool expand) const {
    RegValue value;
    if (const LSTATUS error = ReadRegistryValue(key_, name, value)) return ToResult(error);
    string16_t stored;
    result_t result = ToText(value, stored);
    if (Succeeded(result) && expand) result = ExpandEnvironmentStrings(stored, stored);
    if (Failed(result)) return result;
    text = std::move(stored);
    return sOk;
}

result_t RegKey::QueryDword(std::u16string_view name, std::uint32_t& number) const {
    RegValue value;
    if (const LSTATUS error = ReadRegistryValue(key_, name, value)) return ToResult(error);
    switch (value.type) {
        case winapi::REG_SZ: {
            string16_t text;
            const result_t result = ToText(value, text);
            if (Succeeded(result))
                number = static_cast<std::uint32_t>(text::LeadingNumber<std::int32_t>(text));
            return result;
        }
        case winapi::REG_BINARY:
        case winapi::REG_DWORD:
        case winapi::REG_QWORD:
            if (value.bytes.size() != sizeof(number)) return eInvalidType;
            std::memcpy(&number, value.bytes.data(), sizeof(number));
            return sOk;
        default:
            return eInvalidType;
    }
}

LSTATUS QueryRegistryValue(winapi::HKEY key, std::u16string_view name, string16_t& text) {
    text.clear();
    RegValue value;
    if (const LSTATUS error = ReadRegistryValue(key, name, value)) return error;
    if (value.type != winapi::REG_SZ) return kDatatypeMismatch;
    text = value.Text();
    if (text.ends_with(u'\0')) text.pop_back();
    return 0;
}

LSTATUS QueryRegistryDword(winapi::HKEY key, std::u16string_view name, std::uint32_t& number) {
    DWORD type = 0, data = 0, size = sizeof(data);
    const LSTATUS error =
        winapi::RegQueryValueExW(key, string16_t(name).c_str(), nullptr, &type, &data, &size);
    if (error) return error;
    if (type != winapi::REG_DWORD) return kDatatypeMismatch;
    if (size != sizeof(data)) return kInvalidData;
    number = data;
    return 0;
}

}  // namespace tuva::windows
