// Converts, splits, and joins text, and formats numbers. Narrow text is UTF-8, except in WideToMultibyte.
#pragma once

#include <algorithm>
#include <concepts>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "tuva/string.h"

namespace tuva {
namespace text {

// For an invalid or incomplete sequence, returns 0x80000046 and leaves `out` unchanged.
result_t Utf8ToUtf16(std::string_view text, string16_t& out);
// Writes an unpaired surrogate as three bytes.
string8_t Utf16ToUtf8(std::u16string_view text);

// Writes one byte per character, like Windows programs without a locale. Returns 0x80000046 for characters
// above U+00FF.
result_t WideToMultibyte(std::u16string_view text, string8_t& out);

// Throws std::bad_cast if the text isn't UTF-8.
template <class To>
To Cast(std::string_view text);
template <class To>
To Cast(std::u16string_view text);

// Writes up to four bytes and returns their number, which is 0 above 0x10FFFF.
int EncodeUtf8(char32_t codePoint, char* out);

// Returns the pieces between separators, as views into the text. `Each` includes empty pieces ("a;;b" has
// three), and `Runs` treats adjacent separators as one. There is always a first piece.
enum class Separators { Each, Runs };
std::vector<std::string_view> Split(std::string_view text, std::string_view separators,
                                    Separators count = Separators::Each);
std::vector<std::u16string_view> Split(std::u16string_view text, std::u16string_view separators,
                                       Separators count = Separators::Each);

// Joins the items, or the texts that `projection` returns for them.
template <class Items, class Unit, class Projection = std::identity>
auto Join(const Items& items, const Unit* separator, Projection projection = {}) {
    std::remove_cvref_t<std::invoke_result_t<Projection&, decltype(*std::begin(items))>> joined;
    for (bool first = true; const auto& item : items) {
        if (!std::exchange(first, false)) joined += separator;
        joined += std::invoke(projection, item);
    }
    return joined;
}

std::int64_t LeadingInteger(std::u16string_view text);
// Returns the decimal number at the start of the text, after optional whitespace. Returns 0 if there is none,
// and the type's limit if it is out of range.
template <std::integral T>
    requires(sizeof(T) <= 4)
T LeadingNumber(std::u16string_view text) {
    using Limits = std::numeric_limits<T>;
    return static_cast<T>(std::clamp<std::int64_t>(LeadingInteger(text), Limits::min(), Limits::max()));
}

class Utf16CharConverter {
public:
    explicit Utf16CharConverter(std::u16string_view text) : rest_(text) {}
    bool AtEnd() const { return rest_.empty(); }
    // Returns the next code point, or U+FFFD for an unpaired surrogate.
    char32_t Decode();

private:
    std::u16string_view rest_;
};

}  // namespace text

struct FormatSpec {
    enum class Align { Right, Internal, Left };  // Internal: fill between prefix and digits

    unsigned width = 0;
    int base = 10;
    int precision = -1;  // maximum length of text
    Align align = Align::Right;
    char fill = ' ';
    bool showbase = false;
};

void Append(string8_t& out, std::string_view text, const FormatSpec& spec);
void AppendNumber(string8_t& out, std::uint64_t magnitude, bool negative, const FormatSpec& spec);

template <std::integral T>
void Append(string8_t& out, T number, const FormatSpec& spec = {}) {
    const bool negative = number < T{} && spec.base == 10;
    const auto bits = static_cast<std::make_unsigned_t<T>>(number);
    AppendNumber(out, negative ? std::uint64_t{0} - static_cast<std::uint64_t>(number) : bits, negative,
                 spec);
}

template <std::integral T>
string8_t ToString(T number, const FormatSpec& spec = {}) {
    string8_t out;
    Append(out, number, spec);
    return out;
}

template <std::integral T>
string16_t ToString16(T number, const FormatSpec& spec = {}) {
    const string8_t narrow = ToString(number, spec);
    return string16_t(narrow.begin(), narrow.end());
}

}  // namespace tuva
