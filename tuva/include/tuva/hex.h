// Bytes as hexadecimal text.
#pragma once

#include <span>

#include "tuva/vector.h"

namespace tuva {

// Two digits a byte, without separators.
string8_t ToLowerHexString(std::span<const std::uint8_t> bytes);

// Blanks may stand before, between and after the pairs of digits. Throws std::invalid_argument for anything
// else.
vector_t<std::uint8_t> DecodeHexText(std::u16string_view text);

}  // namespace tuva
