// IDs of 16 bytes. Their text shows the bytes in order, without swapping groups.
#pragma once

#include <array>

#include "tuva/string.h"

namespace tuva {

using Guid = std::array<std::uint8_t, 16>;

Guid NewGuid();  // random; throws if Windows can't create one

// Reads "00112233-4455-6677-8899-AABBCCDDEEFF" in any case, with or without braces. For other text, returns
// 0x80000311 and leaves `guid` unchanged.
result_t GuidFromString(std::string_view text, Guid& guid);
Guid GuidFromString(std::string_view text);  // throws std::runtime_error

// Reads the hexadecimal digits and ignores everything else. Throws std::runtime_error unless there are 32 or
// 33.
Guid ParseGuidHexText(std::u16string_view text);

// Both functions return upper-case text.
string8_t FormatGuid(const Guid& guid);
string8_t FormatGuidBraced(const Guid& guid);

}  // namespace tuva
