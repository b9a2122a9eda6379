// Converts letter case, or ignores it in comparisons. Handles text unit by unit, like Windows.
#pragma once

#include <concepts>

#include "tuva/string.h"

namespace tuva::text {

char16_t ToUpper(char16_t unit);
char16_t ToLower(char16_t unit);
string16_t ToUpper(string16_t text);
void ToLowerInPlace(string16_t& text);

bool EqualsIgnoreCase(std::u16string_view a, std::u16string_view b);
bool StartsWithIgnoreCase(std::u16string_view text, std::u16string_view prefix);
bool ContainsIgnoreCase(std::u16string_view text, std::u16string_view part);  // true if `part` is empty

// For names and formats in which only A to Z have a case.
template <std::integral Unit>
constexpr Unit ToUpperAscii(Unit unit) {
    return unit >= 'a' && unit <= 'z' ? static_cast<Unit>(unit - ('a' - 'A')) : unit;
}
template <std::integral Unit>
constexpr Unit ToLowerAscii(Unit unit) {
    return unit >= 'A' && unit <= 'Z' ? static_cast<Unit>(unit + ('a' - 'A')) : unit;
}
string8_t ToUpperAscii(std::string_view text);
string8_t ToLowerAscii(std::string_view text);
constexpr bool SameIgnoreAsciiCase(char16_t a, char16_t b) {
    return ToLowerAscii(a) == ToLowerAscii(b);
}

// Ignores only the case of A to Z.
bool EqualsIgnoreCase(std::string_view a, std::string_view b);

}  // namespace tuva::text
