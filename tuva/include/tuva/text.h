// Converting texts and writing numbers into them. Narrow text is UTF-8 everywhere.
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

// On failure `out` stays as it was: 0x80000046 for an invalid or incomplete sequence.
result_t Utf8ToUtf16(std::string_view text, string16_t& out);
// A surrogate without its partner is written as the three bytes of its value.
string8_t Utf16ToUtf8(std::u16string_view text);

// One byte a character, as Windows programs without a locale write it: 0x80000046 for what lies above U+00FF.
result_t WideToMultibyte(std::u16string_view text, string8_t& out);

// Throws std::bad_cast for text that is no UTF-8.
template <class To>
To Cast(std::string_view text);
template <class To>
To Cast(std::u16string_view text);

// Writes one code point and answers the number of bytes: none above 0x10FFFF.
int EncodeUtf8(char32_t codePoint, char* out);

// The pieces between separators, views into the text. With Each there are empty ones too ("a;;b" has three);
// Runs takes separators side by side as one. There is always a first piece.
enum class Separators { Each, Runs };
std::vector<std::string_view> Split(std::string_view text, std::string_view separators,
                                    Separators count = Separators::Each);
std::vector<std::u16string_view> Split(std::u16string_view text, std::u16string_view separators,
                                       Separators count = Separators::Each);

// The texts, or those that the projection gives of the items, with a separator between them.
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
// The decimal number at the start of the text, after blanks; 0 without one, the type's limit when it is too
// large.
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
    // The next code point; a surrogate without its partner is U+FFFD.
    char32_t Decode();

private:
    std::u16string_view rest_;
};

}  // namespace text

struct FormatSpec {
    enum class Align { Right, Internal, Left };  // internal: fill between prefix and digits

    unsigned width = 0;
    int base = 10;
    int precision = -1;  // texts: the longest part taken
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
