// RSA keys in the product's own byte form, which other machines read: 24 bytes of lengths, then the public
// exponent with its least significant byte first, then the modulus and, of a private key, its two primes with
// their most significant byte first.
#pragma once

#include "bl/crypto/crypto_api.h"
#include "tuva/secure.h"

namespace huxwend_common::crypto_provider {

// Whether the bytes begin as such a key does.
bool IsRsaKeyBlob(Bytes data);

// Appends the key as Windows expects it behind a BLOBHEADER. Throws InvalidArgumentException for damaged
// keys.
void AppendWindowsRsaKey(Bytes data, tuva::SecureBytes& blob);

// The way back, from a whole key blob of Windows. `data` is replaced.
void WriteRsaKeyBlob(Bytes windowsBlob, ByteVector& data);

}  // namespace huxwend_common::crypto_provider
