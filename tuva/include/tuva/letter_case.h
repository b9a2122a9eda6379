// Texts without regard to case: UTF-16 unit by unit, as Windows compares it.
#pragma once

#include "tuva/string.h"

namespace tuva::text {

char16_t ToUpper(char16_t unit);
char16_t ToLower(char16_t unit);
void ToLowerInPlace(string16_t& text);

bool EqualsIgnoreCase(std::u16string_view a, std::u16string_view b);
bool StartsWithIgnoreCase(std::u16string_view text, std::u16string_view prefix);
bool ContainsIgnoreCase(std::u16string_view text, std::u16string_view part);  // nothing is in every text

// Narrow texts fold only A to Z.
bool EqualsIgnoreCase(std::string_view a, std::string_view b);
// Below 0, 0 or above it. Bytes from 0x80 on come before ASCII.
int CompareIgnoreCase(std::string_view a, std::string_view b);

}  // namespace tuva::text
