// UTF-16 texts without regard to case, unit by unit, as Windows compares them.
#pragma once

#include <string_view>

namespace tuva::text {

char16_t ToUpper(char16_t unit);
char16_t ToLower(char16_t unit);

bool EqualsIgnoreCase(std::u16string_view a, std::u16string_view b);
bool StartsWithIgnoreCase(std::u16string_view text, std::u16string_view prefix);
bool ContainsIgnoreCase(std::u16string_view text, std::u16string_view part);  // nothing is in every text

}  // namespace tuva::text
