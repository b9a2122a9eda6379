#include "tuva/hex.h"

#include <stdexcept>

#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace tuva {
namespace {

constexpr std::string_view kDigits = "0123456789abcdef";

bool IsBlank(char16_t c) {
    return c == u' ' || (c >= u'\t' && c <= u'\r');
}

// Returns -1 if `c` isn't a hexadecimal digit.
int DigitValue(char16_t c) {
    c = text::ToLowerAscii(c);
    const std::size_t value = c < 0x80 ? kDigits.find(static_cast<char>(c)) : std::string_view::npos;
    return value == std::string_view::npos ? -1 : static_cast<int>(value);
}

}  // namespace

string8_t FormatHex32(std::uint32_t number) {
    return "0x" + ToString(number, {.width = 8, .base = 16, .fill = '0'});
}

string8_t ToLowerHexString(std::span<const std::uint8_t> bytes) {
    string8_t text;
    text.reserve(2 * bytes.size());
    for (const std::uint8_t byte : bytes) {
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

vector_t<std::uint8_t> DecodeHexText(std::u16string_view text) {
    vector_t<std::uint8_t> bytes;
    bytes.reserve(text.size() / 2);
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (IsBlank(text[i])) continue;
        const int high = DigitValue(text[i]);
        const int low = i + 1 < text.size() ? DigitValue(text[i + 1]) : -1;
        if (high < 0 || low < 0)
            throw std::invalid_argument("bad hex character at position " + std::to_string(i));
        bytes.push_back(static_cast<std::uint8_t>(16 * high + low));
        ++i;
    }
    return bytes;
}

}  // namespace tuva
