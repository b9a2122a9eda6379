/*
 * Tests the hash, symmetric and asymmetric providers on a simulated machine that counts open
 * handles and can make single Windows calls fail. The factory hands out providers, a provider
 * creates keys or hashes, and these do the work; each step returns a result code and passes its
 * object or bytes through an output argument. After each test the fixture checks that no handle is
 * left open.
 */
#include "bl/crypto/crypto_provider.h"

#include <algorithm>

#include "crypto_fixture.h"
#include "winapi/base.h"

namespace huxwend_common::crypto_provider {
namespace {

using tuva::InterfacePtr;

struct CryptoProviderTest : CryptoFixture {
    // The base constructor has already put the tracer and the API into the locator, which the
    // factory needs.
    CryptoProviderTest() { factory = MakeCryptoProviderFactory(*locator); }
    ~CryptoProviderTest() override {
        // The factory keeps its providers, and these hold handles, so it must go before the check.
        // The local objects of the test are already destroyed at this point.
        factory.reset();
        EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
    }
    // EXPECT_EQ doesn't stop the test, so a failed request returns a null pointer that the caller
    // would dereference.
    InterfacePtr<ISymmetricKeysCryptoKeyProvider> Symmetric() {
        InterfacePtr<ISymmetricKeysCryptoKeyProvider> provider;
        EXPECT_EQ(factory->CreateSymmetricKeysCryptoKeyProvider(symmetricKeyAlgId::AES256, provider),
                  tuva::sOk);
        return provider;
    }
    InterfacePtr<IAsymmetricKeysCryptoKeyProvider> Asymmetric() {
        InterfacePtr<IAsymmetricKeysCryptoKeyProvider> provider;
        EXPECT_EQ(factory->CreateAsymmetricKeysCryptoKeyProvider(asymmetricKeyAlgId::RSA, provider),
                  tuva::sOk);
        return provider;
    }

    InterfacePtr<ICryptoProviderFactory> factory;
};

TEST_F(CryptoProviderTest, SharesOneProviderForEachAlgorithm) {
    InterfacePtr<ICryptoHashProvider> sha256, again, sha1;
    EXPECT_EQ(factory->CreateCryptoHashProvider(hashAlgId::SHA256, sha256), tuva::sOk);
    EXPECT_EQ(factory->CreateCryptoHashProvider(hashAlgId::SHA256, again), tuva::sOk);
    EXPECT_EQ(factory->CreateCryptoHashProvider(hashAlgId::SHA1, sha1), tuva::sOk);
    EXPECT_EQ(sha256, again);
    EXPECT_FALSE(sha256 == sha1);
    EXPECT_TRUE(Failed(factory->CreateCryptoHashProvider(hashAlgId{2}, again)));
    // Of the four requests only two produced a new provider; the repeated and the rejected one
    // leave no further handle open.
    EXPECT_EQ(machine.OpenHandles().size(), 2);

    InterfacePtr<ICryptoHash> hash;
    ByteVector value;
    EXPECT_EQ(sha256->CreateCryptoHash(hash), tuva::sOk);
    EXPECT_EQ(hash->HashData(Text("abc")), tuva::sOk);
    EXPECT_EQ(hash->GetHashValue(value), tuva::sOk);
    EXPECT_EQ(value,
              tuva::DecodeHexText(u"ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"));
}

TEST_F(CryptoProviderTest, GeneratesDifferentSymmetricKeys) {
    InterfacePtr<ISymmetricCryptoKey> key, other;
    // The provider pointer is a temporary that is gone after this statement, so the key must stay
    // usable without it.
    EXPECT_EQ(Symmetric()->GenerateKey(0, key), tuva::sOk);
    EXPECT_EQ(Symmetric()->GenerateKey(0, other), tuva::sOk);
    ByteVector mine, theirs, plain;
    EXPECT_EQ(key->Encrypt(Text(kMessage), mine), tuva::sOk);
    EXPECT_EQ(other->Encrypt(Text(kMessage), theirs), tuva::sOk);
    EXPECT_NE(mine, theirs);
    EXPECT_EQ(key->Decrypt(mine, plain), tuva::sOk);
    EXPECT_EQ(plain, Text(kMessage));
    // Symmetric keys refuse this export with a specific code, so callers can tell it from a failed
    // operation.
    EXPECT_EQ(key->Export(RepresentationMode::Opaque, plain), tuva::eNotImplemented);
}

TEST_F(CryptoProviderTest, EncryptsWithAnExportedPublicKey) {
    InterfacePtr<IAsymmetricCryptoKey> key, ofPeer;
    ByteVector blob, cipher, plain;
    EXPECT_EQ(Asymmetric()->GenerateKey(kPaddingOaep, key), tuva::sOk);
    EXPECT_EQ(key->Export(RepresentationMode::Public, blob), tuva::sOk);
    EXPECT_EQ(Asymmetric()->ImportKey(blob, kPaddingOaep, RepresentationMode::Public, ofPeer), tuva::sOk);
    // One OAEP block of a 2048-bit key with SHA-1 holds at most 256 - 42 = 214 bytes, so with such
    // a key 300 bytes must be split into blocks and joined again by Decrypt.
    EXPECT_EQ(ofPeer->Encrypt(ByteVector(300, 'x'), cipher), tuva::sOk);
    EXPECT_EQ(key->Decrypt(cipher, plain), tuva::sOk);
    EXPECT_EQ(plain, ByteVector(300, 'x'));
    // The imported blob has only the public half, which can encrypt but not decrypt.
    EXPECT_TRUE(Failed(ofPeer->Decrypt(cipher, plain)));
    EXPECT_TRUE(Failed(key->Export(RepresentationMode{3}, blob)));
    EXPECT_TRUE(Failed(Asymmetric()->ImportKey(blob, 0, RepresentationMode{3}, ofPeer)));
}

TEST_F(CryptoProviderTest, DestroysTheKeyIfGeneratingItFails) {
    const auto provider = Symmetric();
    // Taken after the provider exists, so that its own handles aren't mistaken for leaks of the
    // key.
    const auto before = machine.OpenHandles();
    // The number says which call of the function fails. CryptSetKeyParam appears twice because
    // generating a key calls it twice, and the key already exists by then and must be destroyed.
    const std::pair<const char*, int> steps[] = {
        {"CryptDeriveKey", 1}, {"CryptSetKeyParam", 1}, {"CryptGetKeyParam", 1}, {"CryptSetKeyParam", 2}};
    for (const auto& [function, call] : steps) {
        machine.Fail(function, {.error = winapi::ERROR_ACCESS_DENIED, .call = call});
        InterfacePtr<ISymmetricCryptoKey> key;
        EXPECT_EQ(provider->GenerateKey(0, key), tuva::eAccessDenied) << function;
        EXPECT_FALSE(key);
        EXPECT_EQ(machine.OpenHandles(), before) << function;
    }
}

TEST_F(CryptoProviderTest, TracesTheFailedWindowsCall) {
    InterfacePtr<ISymmetricCryptoKey> key;
    // Must be fatal, since the key is dereferenced below.
    ASSERT_EQ(Symmetric()->GenerateKey(0, key), tuva::sOk);
    ByteVector cipher;
    // Encrypt works on a duplicate of the key's handle, so this failure stops it before any
    // ciphertext is written. The trace quotes the failed call as it stands in the source.
    machine.Fail("CryptDuplicateKey", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_EQ(key->Encrypt(Text(kMessage), cipher), tuva::eAccessDenied);
    EXPECT_NE(tracer->lines().back().find("CryptDuplicateKey(handle, 0, 0, &handleCopy)"), std::string::npos);
    EXPECT_TRUE(cipher.empty());
}

}  // namespace
}  // namespace huxwend_common::crypto_provider
