// Converts RSA keys from and to the product's own format, which other machines read. It consists of a 24-byte
// header, the public exponent (least significant byte first), the modulus, and in private keys the two primes
// (most significant byte first).
#pragma once

#include "bl/crypto/crypto_api.h"
#include "tuva/secure.h"

namespace huxwend_common::crypto_provider {

// Returns whether the data begins like such a key.
bool IsRsaKeyBlob(Bytes data);

// Appends the key in the format that Windows expects after a BLOBHEADER. Throws InvalidArgumentException if
// the key is damaged.
void AppendWindowsRsaKey(Bytes data, tuva::SecureBytes& blob);

// Converts a complete key blob of Windows. Replaces `data`.
void WriteRsaKeyBlob(Bytes windowsBlob, ByteVector& data);

}  // namespace huxwend_common::crypto_provider
