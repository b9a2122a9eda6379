// Reading the registry.
#pragma once

#include <utility>

#include "tuva/string.h"
#include "winapi/registry.h"

namespace tuva::windows {

// One open key.
class RegKey {
public:
    RegKey() = default;
    RegKey(RegKey&& other) noexcept : key_(std::exchange(other.key_, {})) {}
    RegKey& operator=(RegKey&& other) noexcept {
        std::swap(key_, other.key_);
        return *this;
    }
    ~RegKey() { Close(); }

    // An empty path opens the root itself. With `ofUser`, HKEY_CURRENT_USER and HKEY_CLASSES_ROOT are those
    // of the user whom the thread acts for, when his are loaded; without such a user the second one throws.
    result_t Open(winapi::HKEY root, std::u16string_view path, winapi::DWORD access, bool ofUser = false);
    result_t OpenForRead(winapi::HKEY root, std::u16string_view path, winapi::DWORD access = 0,
                         bool ofUser = false) {
        return Open(root, path, access | winapi::KEY_READ, ofUser);
    }
    // Makes the key, and those above it, where there is none.
    result_t Create(winapi::HKEY root, std::u16string_view path, winapi::DWORD access);
    void Close();

    // The empty name is the key's default value. Another type gives 0x8000005D.
    result_t QueryString(std::u16string_view name, string16_t& text, bool expand = false) const;
    // Also takes a text with a number, and other values of 4 bytes.
    result_t QueryDword(std::u16string_view name, std::uint32_t& number) const;

    winapi::HKEY get() const { return key_; }

private:
    winapi::HKEY key_{};
};

struct RegValue {
    winapi::DWORD type = winapi::REG_NONE;
    std::string bytes;

    string16_t Text() const;  // with its terminator, if it was stored with one
};
// A value of any type, as it is stored.
winapi::LSTATUS ReadRegistryValue(winapi::HKEY key, std::u16string_view name, RegValue& value);

// These take exactly a REG_SZ and a REG_DWORD, and answer Windows errors: 1629 for another type.
winapi::LSTATUS QueryRegistryValue(winapi::HKEY key, std::u16string_view name, string16_t& text);
winapi::LSTATUS QueryRegistryDword(winapi::HKEY key, std::u16string_view name, std::uint32_t& number);

}  // namespace tuva::windows
