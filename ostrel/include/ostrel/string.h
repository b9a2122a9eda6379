// Strings of the older framework.
#pragma once

#include <string>
#include <string_view>

#include "ostrel/error.h"

namespace ost {

enum class CodePage : std::int32_t { Utf16 = 1200, Narrow = -12, System = -14 };  // the last two: UTF-8

enum CompareFlags : std::uint32_t { kExact = 0, kIgnoreCase = 0x06000000 };  // only for A to Z
// Returns -1, 0, or 1. The order doesn't depend on the locale.
int Compare(std::u16string_view a, std::u16string_view b, std::uint32_t flags = kExact);

// A UTF-16 string with the framework's operations in addition to the standard ones.
class String : public std::u16string {
public:
    using std::u16string::u16string;
    using std::u16string::operator=;
    String() = default;
    explicit String(std::string_view utf8) { *this += utf8; }

    static constexpr std::uint32_t kToEnd = 0xFFFF;  // used as a count
    static constexpr std::uint32_t kNotFound = 0xFFFE;

    // Replaces kToEnd with the actual count. Returns false for an invalid range.
    bool CheckRange(std::uint32_t position, std::uint32_t& count) const;
    error_t Erase(std::uint32_t position, std::uint32_t count);
    error_t Assign(const String& source, std::uint32_t position = 0, std::uint32_t count = kToEnd);
    // `size` is in bytes; 0 means up to the NUL. Null clears the string.
    error_t Assign(const void* text, CodePage codePage, std::size_t size = 0);

    bool Equals(std::u16string_view other) const { return *this == other; }
    bool Equals(std::string_view utf8) const;

    String Substring(std::uint32_t position, std::uint32_t count = kToEnd) const;
    std::uint32_t Find(std::u16string_view text, std::uint32_t from = 0) const;
    std::uint32_t FindLast(std::u16string_view text) const;
    error_t ReplaceAll(std::u16string_view from, std::u16string_view to);  // 0x8000004C if not found

    String& operator+=(std::string_view utf8);
    using std::u16string::operator+=;
};

std::string ToUtf8(std::u16string_view text);

// Calculates an ID from a name: a CRC-32 that starts at 0 and isn't inverted.
constexpr std::uint32_t HashName(std::string_view name) {
    std::uint32_t hash = 0;
    for (const char c : name) {
        hash ^= static_cast<unsigned char>(c);
        for (int bit = 0; bit < 8; ++bit) hash = (hash >> 1) ^ (hash & 1 ? 0xEDB88320 : 0);
    }
    return hash;
}

// Marks members of records whose values must not appear in traces or dumps.
template <class Text>
class Secret : public Text {
public:
    using Text::Text;
    using Text::operator=;
};
// Marks members whose %placeholders% are replaced before a task gets the settings. Declare them before all
// other texts and numbers of the record, or they stay unchanged.
template <class Text>
class Path : public Text {
public:
    using Text::Text;
    using Text::operator=;
};

}  // namespace ost
