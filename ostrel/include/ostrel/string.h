// Texts of the older framework.
#pragma once

#include <string>
#include <string_view>

#include "ostrel/error.h"

namespace ost {

enum class CodePage : std::int32_t { Utf16 = 1200, Narrow = -12, System = -14 };  // the narrow ones: UTF-8

enum CompareFlags : std::uint32_t { kExact = 0, kIgnoreCase = 0x06000000 };  // the case of A to Z
// -1, 0 or 1: one order for all texts.
int Compare(std::u16string_view a, std::u16string_view b, std::uint32_t flags = kExact);

// UTF-16, with the framework's operations beside the standard ones.
class String : public std::u16string {
public:
    using std::u16string::u16string;
    using std::u16string::operator=;
    String() = default;
    explicit String(std::string_view utf8) { *this += utf8; }

    static constexpr std::uint32_t kToEnd = 0xFFFF;  // as a count
    static constexpr std::uint32_t kNotFound = 0xFFFE;

    // Turns a count "to the end" into a number.
    bool CheckRange(std::uint32_t position, std::uint32_t& count) const;
    error_t Erase(std::uint32_t position, std::uint32_t count);
    error_t Assign(const String& source, std::uint32_t position = 0, std::uint32_t count = kToEnd);
    // `size` counts bytes, 0: up to the NUL. Null empties the text.
    error_t Assign(const void* text, CodePage codePage, std::size_t size = 0);

    bool Equals(std::u16string_view other) const { return *this == other; }
    bool Equals(std::string_view utf8) const;

    String Substring(std::uint32_t position, std::uint32_t count = kToEnd) const;
    std::uint32_t Find(std::u16string_view text, std::uint32_t from = 0) const;
    std::uint32_t FindLast(std::u16string_view text) const;
    error_t ReplaceAll(std::u16string_view from, std::u16string_view to);  // 0x8000004C: none was found

    String& operator+=(std::string_view utf8);
    using std::u16string::operator+=;
};

std::string ToUtf8(std::u16string_view text);

// The ids of schedules and of records that have no number of their own: a CRC-32 that starts from 0 and isn't
// inverted.
constexpr std::uint32_t HashName(std::string_view name) {
    std::uint32_t hash = 0;
    for (const char c : name) {
        hash ^= static_cast<unsigned char>(c);
        for (int bit = 0; bit < 8; ++bit) hash = (hash >> 1) ^ (hash & 1 ? 0xEDB88320 : 0);
    }
    return hash;
}

// Marks members of records: no trace or dump shows the value.
template <class Text>
class Secret : public Text {
public:
    using Text::Text;
    using Text::operator=;
};
// Its %placeholders% are replaced before a task gets the settings.
template <class Text>
class Path : public Text {
public:
    using Text::Text;
    using Text::operator=;
};

}  // namespace ost
