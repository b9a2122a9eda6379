// The module's access to Windows cryptography: keys, hashes, random bytes, encryption, and data protection.
#pragma once

#include <span>

#include "tuva/service_locator.h"
#include "tuva/vector.h"

namespace huxwend_common::crypto_provider {

using Bytes = std::span<const std::uint8_t>;
using ByteVector = tuva::vector_t<std::uint8_t>;

enum class AlgId : std::uint32_t { RSA = 0, AES256 = 1, SHA1 = 2, SHA256 = 3, SecureRandom = 4 };
enum class asymmetricKeyAlgId : std::uint32_t { RSA = 0 };
enum class symmetricKeyAlgId : std::uint32_t { AES256 = 0 };
enum class hashAlgId : std::uint32_t { SHA1 = 0, SHA256 = 1 };
enum class randomAlgId : std::uint32_t { SecureRandom = 0 };
// These throw CheckFailedException for unknown algorithms.
AlgId ToAlgId(asymmetricKeyAlgId algorithm);
AlgId ToAlgId(symmetricKeyAlgId algorithm);
AlgId ToAlgId(hashAlgId algorithm);
AlgId ToAlgId(randomAlgId algorithm);

// The values of Algorithm and CipherMode are an AlgId and a CipherMode in four bytes. Lengths are in bits.
enum class KeyParam : std::uint32_t {
    BlockLength = 0,
    Algorithm = 1,
    InitialisationVector = 2,
    CipherMode = 3,
    KeyLength = 4,
};
enum class HashParam : std::uint32_t { Algorithm = 0, Size = 1, Value = 2 };
enum class CipherMode : std::uint32_t { None = 0, ECB = 1, CBC = 2 };
enum class KeyBlobType : std::uint32_t { Public = 0, Private = 1, PlainText = 2, Opaque = 3 };

inline constexpr std::uint32_t kPaddingOaep = 2;  // all other values mean PKCS #1 v1.5

// The caller must close or destroy the handles that it receives; 0 means none. Flags are those of Windows.
// All functions are thread-safe, but simultaneous calls of the Blockable functions must use different keys.
struct ISafeCryptoAPI : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEEE14441};
    using Handle = std::uint64_t;

    // The key is the SHA-256 hash of the data.
    virtual tuva::result_t GenerateSymmetricKeyFromData(Handle provider, symmetricKeyAlgId algorithm,
                                                        Bytes data, std::uint32_t flags, Handle& key) = 0;
    virtual tuva::result_t GenerateKeyPair(Handle provider, asymmetricKeyAlgId algorithm, std::uint32_t flags,
                                           Handle& key) = 0;
    virtual tuva::result_t DestroyKey(Handle key) = 0;
    // Public and private RSA keys have the format of rsa_key_blob.h, other keys that of Windows without its
    // eight-byte header.
    virtual tuva::result_t ImportKey(Handle provider, Bytes data, AlgId algorithm, KeyBlobType type,
                                     std::uint32_t flags, Handle& key) = 0;
    virtual tuva::result_t ExportKey(Handle key, Handle protectionKey, KeyBlobType type, std::uint32_t flags,
                                     ByteVector& data) = 0;
    virtual tuva::result_t CreateHash(Handle provider, hashAlgId algorithm, std::uint32_t flags,
                                      Handle& hash) = 0;
    virtual tuva::result_t GetHashParam(Handle hash, HashParam parameter, std::uint32_t flags,
                                        ByteVector& value) = 0;
    virtual tuva::result_t GetHashValue(Handle hash, ByteVector& value) = 0;
    virtual tuva::result_t GetKeyParam(Handle key, KeyParam parameter, ByteVector& value,
                                       std::uint32_t flags) = 0;
    virtual tuva::result_t SetKeyParam(Handle key, KeyParam parameter, Bytes value, std::uint32_t flags) = 0;
    virtual tuva::result_t HashData(Handle hash, Bytes data, std::uint32_t flags) = 0;
    virtual tuva::result_t DestroyHash(Handle hash) = 0;

    // The next four functions append to `out`; `data` must not be a part of it. The first two are for RSA
    // keys, and split the data into blocks.
    virtual tuva::result_t EncryptBlockable(Handle key, std::uint32_t padding, Bytes data,
                                            std::uint32_t flags, ByteVector& out) = 0;
    virtual tuva::result_t DecryptBlockable(Handle key, std::uint32_t padding, Bytes data,
                                            std::uint32_t flags, ByteVector& out) = 0;
    // The other two are for symmetric keys. Every call starts from the key's initialization vector.
    virtual tuva::result_t EncryptStreamable(Handle key, std::uint32_t padding, Bytes data,
                                             std::uint32_t flags, ByteVector& out) = 0;
    virtual tuva::result_t DecryptStreamable(Handle key, std::uint32_t padding, Bytes data,
                                             std::uint32_t flags, ByteVector& out) = 0;

    virtual tuva::result_t GenerateRandom(Handle provider, std::uint32_t length, ByteVector& bytes) = 0;
    virtual tuva::result_t OpenAlgorithmProvider(Handle& provider) = 0;
    virtual tuva::result_t CloseAlgorithmProvider(Handle provider) = 0;

    // Only the same user or, with flag 4, the same machine can unprotect the data, and only with the same
    // entropy. `out` must be another vector, and must not be empty if `data` or `entropy` is.
    virtual tuva::result_t ProtectData(Bytes data, Bytes entropy, std::uint32_t flags, ByteVector& out) = 0;
    virtual tuva::result_t UnprotectData(Bytes data, Bytes entropy, std::uint32_t flags, ByteVector& out) = 0;
};

inline constexpr tuva::ClassId kSafeCryptoAPIClass{0xBDA671CD};
tuva::InterfacePtr<ISafeCryptoAPI> MakeSafeCryptoAPI(tuva::IServiceLocator& locator);

}  // namespace huxwend_common::crypto_provider
