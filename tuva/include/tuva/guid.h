// 16 bytes that name something. The text shows them in their order: no group is swapped.
#pragma once

#include <array>

#include "tuva/string.h"

namespace tuva {

using Guid = std::array<std::uint8_t, 16>;

Guid NewGuid();  // a random one; throws when the system has none

// Reads "00112233-4455-6677-8899-AABBCCDDEEFF", in either case and with or without braces around it. Any
// other text gives 0x80000311 and leaves `guid` as it was.
result_t GuidFromString(std::string_view text, Guid& guid);
Guid GuidFromString(std::string_view text);  // throws std::runtime_error

// Takes the hexadecimal digits out of any text. Throws std::runtime_error unless there are 32, or 33.
Guid ParseGuidHexText(std::u16string_view text);

// In capitals, without braces.
string8_t FormatGuid(const Guid& guid);
string8_t FormatGuidBraced(const Guid& guid);  // the same, between "{" and "}"

}  // namespace tuva
