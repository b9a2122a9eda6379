// Numbers and bytes as hexadecimal text.
#pragma once

#include <span>

#include "tuva/vector.h"

namespace tuva {

// Returns eight digits, as in traces of IDs and result codes: "0x0000001f".
string8_t FormatHex32(std::uint32_t number);

// Returns two digits per byte, without separators.
string8_t ToLowerHexString(std::span<const std::uint8_t> bytes);

// Accepts whitespace around the pairs of digits. Throws std::invalid_argument for other text.
vector_t<std::uint8_t> DecodeHexText(std::u16string_view text);

}  // namespace tuva
