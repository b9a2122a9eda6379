// How passwords are kept: as a salt and a hash text, never as themselves.
#pragma once

#include "tuva/service_locator.h"

namespace huxwend_common {

enum class PasswordHashFormat : std::uint32_t {
    LegacyMd5Sha256 = 0,   // 64 hexadecimal digits in capitals; also every unknown value
    Pbkdf2HmacSha512 = 1,  // 128 hexadecimal digits in capitals
    Pbkdf2HmacSha256 = 2,  // 44 characters of Base64
};

// The text that is stored for a password, and compared with EqualSecrets. Throws when it can't be computed.
tuva::string16_t CalculatePasswordHash(std::u16string_view password, std::u16string_view salt,
                                       PasswordHashFormat format);

// What the host prescribes; the oldest format when it prescribes none.
PasswordHashFormat GetPasswordHashFormat(tuva::IServiceLocator& locator);

}  // namespace huxwend_common
