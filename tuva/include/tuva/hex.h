// Numbers and bytes as hexadecimal text.
#pragma once

#include <span>

#include "tuva/vector.h"

namespace tuva {

// Always eight digits: "0x0000001f", as traces show IDs and result codes.
string8_t FormatHex32(std::uint32_t number);

// Two digits a byte, without separators.
string8_t ToLowerHexString(std::span<const std::uint8_t> bytes);

// Blanks may stand before, between and after the pairs of digits. Throws std::invalid_argument for anything
// else.
vector_t<std::uint8_t> DecodeHexText(std::u16string_view text);

}  // namespace tuva
