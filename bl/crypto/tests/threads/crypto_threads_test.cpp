/*
 * Runs eight threads that share one factory, one symmetric key and the crypto library, to show
 * that they can be used concurrently. The provider and key are made first on the main thread; each
 * worker then requests a provider, does 20 round trips with the shared key and calculates a hash.
 */
#include <gtest/gtest.h>

#include <thread>

#include "bl/crypto/crypto_provider.h"
#include "bl/crypto/password_hash.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace huxwend_common::crypto_provider {
namespace {

TEST(CryptoThreadsTest, SharesKeysAndTheCryptoModuleBetweenThreads) {
    winapi::Machine machine;
    const auto locator = tuva::Make<tuva::testing::Locator>();
    locator->Add<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>());
    locator->Add(MakeSafeCryptoAPI(*locator));
    const auto factory = MakeCryptoProviderFactory(*locator);
    tuva::InterfacePtr<ISymmetricKeysCryptoKeyProvider> provider;
    tuva::InterfacePtr<ISymmetricCryptoKey> shared;
    ASSERT_EQ(factory->CreateSymmetricKeysCryptoKeyProvider(symmetricKeyAlgId::AES256, provider), tuva::sOk);
    ASSERT_EQ(provider->GenerateKey(0, shared), tuva::sOk);

    const auto work = [&] {
        tuva::InterfacePtr<IAsymmetricKeysCryptoKeyProvider> ofAll;
        EXPECT_EQ(factory->CreateAsymmetricKeysCryptoKeyProvider(asymmetricKeyAlgId::RSA, ofAll), tuva::sOk);
        const ByteVector text(100, 'x');
        for (int i = 0; i < 20; ++i) {
            ByteVector cipher, plain;
            EXPECT_EQ(shared->Encrypt(text, cipher), tuva::sOk);
            EXPECT_EQ(shared->Decrypt(cipher, plain), tuva::sOk);
            EXPECT_EQ(plain, text);
        }
        // The legacy format needs the crypto library, so several threads may try to load it at
        // once.
        CalculatePasswordHash(u"password", u"", PasswordHashFormat::LegacyMd5Sha256);
    };
    // Declared last so that its destructor joins the threads before the objects they use by
    // reference are destroyed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back(work);
}

}  // namespace
}  // namespace huxwend_common::crypto_provider
