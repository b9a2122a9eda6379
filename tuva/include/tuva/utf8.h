// Decodes UTF-8 text that may contain errors.
#pragma once

#include "tuva/secure.h"

namespace tuva::text {

// Converts text that isn't UTF-8 byte by byte, so that nothing is lost.
string16_t DecodeUtf8OrBytes(std::string_view text);

// Replaces invalid bytes with U+FFFD. Leaves no copies in memory, so it is safe for secrets.
SecureVector<char16_t> DecodeUtf8Leniently(std::string_view bytes);

}  // namespace tuva::text
