// Ids that stay the same on one computer and differ on all others.
#pragma once

#include <span>

#include "tuva/guid.h"

namespace signature_helper {

// The text signed with the secret of this computer, in the form of a GUID in capitals. Throws.
tuva::string8_t GetSignatureString(std::string_view text);

// HMAC-MD5. Throws RuntimeError.
tuva::Guid GetSignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> key);

}  // namespace signature_helper
