// Computes machine-specific IDs.
#pragma once

#include <span>

#include "tuva/guid.h"

namespace signature_helper {

// Signs the text with the machine's SID. Returns an uppercase GUID, or throws.
tuva::string8_t GetSignatureString(std::string_view text);

// Computes an HMAC-MD5. Throws RuntimeError on failure.
tuva::Guid GetSignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> key);

}  // namespace signature_helper
