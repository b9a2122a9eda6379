// Wraps keys, hashes, and random bytes in objects, which free their resources with the last reference.
#pragma once

#include "bl/crypto/crypto_api.h"

namespace huxwend_common::crypto_provider {

struct ICryptoHash : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3F7968F8};
    virtual tuva::result_t HashData(Bytes data) = 0;
    virtual tuva::result_t GetHashValue(ByteVector& value) = 0;  // `HashData` fails afterwards
};

// The format of an exported key. Only the same machine can read an opaque one.
enum class RepresentationMode : std::uint32_t { Public = 0, Private = 1, Opaque = 2 };

// Encryption and decryption append their results to `out`.
struct ICryptoKey : tuva::IObject {
    virtual tuva::result_t Encrypt(Bytes data, ByteVector& out) = 0;
    virtual tuva::result_t Decrypt(Bytes data, ByteVector& out) = 0;
    virtual tuva::result_t Export(RepresentationMode mode, ByteVector& data) = 0;
};
// A key that can't be exported.
struct ISymmetricCryptoKey : ICryptoKey {
    static constexpr tuva::InterfaceId kIid{0xABBDE3A9};
};
struct IAsymmetricCryptoKey : ICryptoKey {
    static constexpr tuva::InterfaceId kIid{0x8EA3310B};
};

struct ISymmetricKeysCryptoKeyProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x02610AEF};
    virtual tuva::result_t GenerateKey(std::uint32_t padding,
                                       tuva::InterfacePtr<ISymmetricCryptoKey>& key) = 0;
};
struct IAsymmetricKeysCryptoKeyProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0F3D2A72};
    virtual tuva::result_t GenerateKey(std::uint32_t padding,
                                       tuva::InterfacePtr<IAsymmetricCryptoKey>& key) = 0;
    // The private part of an imported key can't be exported again.
    virtual tuva::result_t ImportKey(Bytes data, std::uint32_t padding, RepresentationMode mode,
                                     tuva::InterfacePtr<IAsymmetricCryptoKey>& key) = 0;
};
struct ICryptoHashProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x54D49E5D};
    virtual tuva::result_t CreateCryptoHash(tuva::InterfacePtr<ICryptoHash>& hash) = 0;
};
struct ISecureRandomProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF47371AA};
    virtual tuva::result_t GenerateRandom(std::uint32_t length, ByteVector& bytes) = 0;
};

// Returns the same provider whenever it is called with the same algorithm.
struct ICryptoProviderFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x734E9259};
    virtual tuva::result_t CreateSymmetricKeysCryptoKeyProvider(
        symmetricKeyAlgId type, tuva::InterfacePtr<ISymmetricKeysCryptoKeyProvider>& provider) = 0;
    virtual tuva::result_t CreateAsymmetricKeysCryptoKeyProvider(
        asymmetricKeyAlgId type, tuva::InterfacePtr<IAsymmetricKeysCryptoKeyProvider>& provider) = 0;
    virtual tuva::result_t CreateCryptoHashProvider(hashAlgId type,
                                                    tuva::InterfacePtr<ICryptoHashProvider>& provider) = 0;
    virtual tuva::result_t CreateSecureRandomProvider(
        randomAlgId type, tuva::InterfacePtr<ISecureRandomProvider>& provider) = 0;
};

// Uses the locator's ISafeCryptoAPI.
inline constexpr tuva::ClassId kCryptoProviderFactoryClass{0x680161A1};
tuva::InterfacePtr<ICryptoProviderFactory> MakeCryptoProviderFactory(tuva::IServiceLocator& locator);

}  // namespace huxwend_common::crypto_provider
