// Keys, hashes and random bytes as objects, which free what they hold with their last reference.
#pragma once

#include "bl/crypto/crypto_api.h"

namespace huxwend_common::crypto_provider {

struct ICryptoHash : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3F7968F8};
    virtual tuva::result_t HashData(Bytes data) = 0;
    virtual tuva::result_t GetHashValue(ByteVector& value) = 0;  // no more data afterwards
};

// The form in which a key leaves and enters; an opaque one can be read by this machine only.
enum class RepresentationMode : std::uint32_t { Public = 0, Private = 1, Opaque = 2 };

// The results of encryption and decryption are appended to `out`.
struct ICryptoKey : tuva::IObject {
    virtual tuva::result_t Encrypt(Bytes data, ByteVector& out) = 0;
    virtual tuva::result_t Decrypt(Bytes data, ByteVector& out) = 0;
    virtual tuva::result_t Export(RepresentationMode mode, ByteVector& data) = 0;
};
// Lives as long as its object: its export is not implemented.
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

// Hands out one provider for each algorithm.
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

// Works through the locator's ISafeCryptoAPI.
inline constexpr tuva::ClassId kCryptoProviderFactoryClass{0x680161A1};
tuva::InterfacePtr<ICryptoProviderFactory> MakeCryptoProviderFactory(tuva::IServiceLocator& locator);

}  // namespace huxwend_common::crypto_provider
