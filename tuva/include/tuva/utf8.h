// Bytes that ought to be UTF-8, where there must be a text even if they aren't.
#pragma once

#include "tuva/secure.h"

namespace tuva::text {

// What is no UTF-8 becomes U+FFFD. Leaves no copy behind, so it also does for secrets.
SecureVector<char16_t> DecodeUtf8Leniently(std::string_view bytes);

}  // namespace tuva::text
