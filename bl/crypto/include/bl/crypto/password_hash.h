// Hashes passwords, which are stored only as a salt and a hash.
#pragma once

#include "tuva/service_locator.h"

namespace huxwend_common {

enum class PasswordHashFormat : std::uint32_t {
    LegacyMd5Sha256 = 0,   // 64 uppercase hexadecimal digits; also used for unknown values
    Pbkdf2HmacSha512 = 1,  // 128 uppercase hexadecimal digits
    Pbkdf2HmacSha256 = 2,  // 44 characters of Base64
};

// Returns the text to store for a password. Compare such texts with EqualSecrets. Throws on failure.
tuva::string16_t CalculatePasswordHash(std::u16string_view password, std::u16string_view salt,
                                       PasswordHashFormat format);

// Returns the format that the host chooses, or the oldest one by default.
PasswordHashFormat GetPasswordHashFormat(tuva::IServiceLocator& locator);

}  // namespace huxwend_common
