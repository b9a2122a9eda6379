// Registry keys and their values.
#pragma once

#include <utility>

#include "tuva/string.h"
#include "winapi/registry.h"

namespace tuva::windows {

class RegKey {
public:
    RegKey() = default;
    RegKey(RegKey&& other) noexcept : key_(std::exchange(other.key_, {})) {}
    RegKey& operator=(RegKey&& other) noexcept {
        std::swap(key_, other.key_);
        return *this;
    }
    ~RegKey() { Close(); }

    // An empty path opens the root itself. With `ofUser`, HKEY_CURRENT_USER and HKEY_CLASSES_ROOT belong to
    // the impersonated user, if that user's registry is loaded. Without impersonation, HKEY_CLASSES_ROOT
    // throws.
    result_t Open(winapi::HKEY root, std::u16string_view path, winapi::DWORD access, bool ofUser = false);
    result_t OpenForRead(winapi::HKEY root, std::u16string_view path, winapi::DWORD access = 0,
                         bool ofUser = false) {
        return Open(root, path, access | winapi::KEY_READ, ofUser);
    }
    // Also creates missing parents.
    result_t Create(winapi::HKEY root, std::u16string_view path, winapi::DWORD access);
    void Close();

    // An empty name means the default value. Returns 0x8000005D for other types.
    result_t QueryString(std::u16string_view name, string16_t& text, bool expand = false) const;
    // Also accepts REG_BINARY of 4 bytes. REG_SZ counts as its leading number, or 0 without one.
    result_t QueryDword(std::u16string_view name, std::uint32_t& number) const;

    winapi::HKEY get() const { return key_; }

private:
    winapi::HKEY key_{};
};

struct RegValue {
    winapi::DWORD type = winapi::REG_NONE;
    std::string bytes;

    string16_t Text() const;  // includes the terminator if it is stored
};
winapi::LSTATUS ReadRegistryValue(winapi::HKEY key, std::u16string_view name, RegValue& value);

// These functions accept only REG_SZ and REG_DWORD, and return Windows errors: 1629 or 234 for other types.
winapi::LSTATUS QueryRegistryValue(winapi::HKEY key, std::u16string_view name, string16_t& text);
winapi::LSTATUS QueryRegistryDword(winapi::HKEY key, std::u16string_view name, std::uint32_t& number);

}  // namespace tuva::windows
