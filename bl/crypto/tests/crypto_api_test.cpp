#include "bl/crypto/crypto_api.h"

#include <algorithm>

#include "crypto_fixture.h"
#include "winapi/base.h"
#include "winapi/crypto.h"
#include "winapi/machine/system.h"

namespace huxwend_common::crypto_provider {
namespace {

using tuva::result_t;
using Handle = ISafeCryptoAPI::Handle;

struct CryptoApiTest : CryptoFixture {
    CryptoApiTest() { EXPECT_EQ(api->OpenAlgorithmProvider(provider), tuva::sOk); }
    ~CryptoApiTest() override {
        for (const Handle key : keys) EXPECT_EQ(api->DestroyKey(key), tuva::sOk);
        EXPECT_EQ(api->CloseAlgorithmProvider(provider), tuva::sOk);
        EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
    }

    Handle Import(Bytes data, KeyBlobType type = KeyBlobType::Private, std::uint32_t flags = 0,
                  AlgId algorithm = AlgId::RSA) {
        Handle key = 0;
        result = api->ImportKey(provider, data, algorithm, type, flags, key);
        if (key) keys.push_back(key);
        return key;
    }
    Handle Derive(std::string_view data) {
        Handle key = 0;
        result = api->GenerateSymmetricKeyFromData(provider, symmetricKeyAlgId::AES256, Text(data), 0, key);
        keys.push_back(key);
        return key;
    }
    ByteVector Export(Handle key, KeyBlobType type) {
        ByteVector data;
        result = api->ExportKey(key, 0, type, 0, data);
        return data;
    }

    Handle provider = 0;
    std::vector<Handle> keys;
    result_t result = tuva::sOk;
};

TEST_F(CryptoApiTest, ExportsImportedRsaKeysUnchanged) {
    const ByteVector blob = tuva::DecodeHexText(kRsaKey);
    const Handle open = Import(blob, KeyBlobType::Private, winapi::CRYPT_EXPORTABLE);
    EXPECT_EQ(Export(open, KeyBlobType::Private), blob);
    const ByteVector publicBlob = Export(open, KeyBlobType::Public);
    EXPECT_EQ(publicBlob.size(), 155);
    EXPECT_EQ(Export(Import(publicBlob, KeyBlobType::Public), KeyBlobType::Public), publicBlob);
    EXPECT_EQ(Export(Import(Export(open, KeyBlobType::Opaque), KeyBlobType::Opaque), KeyBlobType::Public),
              publicBlob);
    Export(Import(blob), KeyBlobType::Private);
    EXPECT_TRUE(Failed(result));

    Handle generated = 0;
    EXPECT_EQ(api->GenerateKeyPair(provider, asymmetricKeyAlgId::RSA, 0, generated), tuva::sOk);
    keys.push_back(generated);
    EXPECT_EQ(Export(generated, KeyBlobType::Private).size(), blob.size());
    EXPECT_TRUE(Failed(api->GenerateKeyPair(provider, asymmetricKeyAlgId{1}, 0, generated)));
    EXPECT_EQ(machine.Calls("CryptGenKey"), 1);
}

TEST_F(CryptoApiTest, RejectsDamagedRsaKeysBeforeCallingWindows) {
    const ByteVector blob = tuva::DecodeHexText(kRsaKey);
    const auto with = [&](std::size_t at, std::uint8_t value) {
        ByteVector changed = blob;
        changed[at] = value;
        return changed;
    };
    const auto cut = [&](std::size_t size) { return ByteVector(blob.begin(), blob.begin() + size); };
    ByteVector longer = blob,
               tinyPrimes = tuva::DecodeHexText(u"525341320800000001000000010000000100000001000000030c0c01");
    longer.push_back(0);
    const std::pair<const char*, ByteVector> cases[] = {
        {"(data.size()),(bool) failed: result = false", {}},
        {"No data for public exponent", cut(23)},
        {"No data for public exponent", cut(26)},
        {"No data for public exponent", with(11, 0xFF)},
        {"Public exponent is too large", with(8, 5)},
        {"No data for modulus", cut(100)},
        {"No data for modulus", with(15, 0xFF)},
        {"No data for prime1", cut(200)},
        {"No data for prime2", cut(282)},
        {"Invalid modulus or prime numbers", with(200, static_cast<std::uint8_t>(blob[200] ^ 1))},
        {"Invalid modulus or prime numbers", with(6, 0x40)},  // doesn't match the length of the modulus
        {"Invalid modulus or prime numbers", tinyPrimes},
        {"(pValue == data.end()),(bool) failed: result = false Too many data passed", longer},
    };
    for (const auto& [problem, data] : cases) {
        EXPECT_EQ(Import(data), 0) << problem;
        EXPECT_EQ(result, tuva::eInvalidArgument) << problem;
        EXPECT_NE(tracer->lines().back().find(problem), std::string::npos) << tracer->lines().back();
    }
    EXPECT_EQ(machine.Calls("CryptImportKey"), 0);
}

TEST_F(CryptoApiTest, DecryptsRsaTextsFromAnotherLibrary) {
    const Handle key = Import(tuva::DecodeHexText(kRsaKey));
    for (const auto& [padding, cipher] :
         {std::pair(0u, kPkcs1Cipher), std::pair(kPaddingOaep, kOaepCipher)}) {
        ByteVector plain = Text("> ");
        EXPECT_EQ(api->DecryptBlockable(key, padding, tuva::DecodeHexText(cipher), 0, plain), tuva::sOk);
        EXPECT_EQ(plain, Text("> attack at dawn"));
        EXPECT_TRUE(Failed(
            api->DecryptBlockable(key, padding ^ kPaddingOaep, tuva::DecodeHexText(cipher), 0, plain)));
        EXPECT_EQ(plain.size(), 16);
    }
}

TEST_F(CryptoApiTest, SplitsLongTextsIntoBlocks) {
    const Handle key = Import(tuva::DecodeHexText(kRsaKey));
    const ByteVector text(300, 'x');
    for (const auto& [padding, size] : {std::pair(0u, 384u), std::pair(kPaddingOaep, 512u)}) {
        ByteVector cipher, plain;
        EXPECT_EQ(api->EncryptBlockable(key, padding, text, 0, cipher), tuva::sOk);
        EXPECT_EQ(cipher.size(), size);
        EXPECT_EQ(api->DecryptBlockable(key, padding, cipher, 0, plain), tuva::sOk);
        EXPECT_EQ(plain, text);
        EXPECT_TRUE(Failed(api->EncryptBlockable(key, padding, {}, 0, plain)));
        EXPECT_EQ(plain, text);
    }
    ByteVector out;
    EXPECT_TRUE(Failed(api->EncryptBlockable(Derive("small blocks"), kPaddingOaep, text, 0, out)));
}

TEST_F(CryptoApiTest, StartsEachStreamFromTheInitializationVector) {
    const Handle key = Derive("seed"), other = Derive("other");
    ByteVector first, second, plain = Text("> ");
    EXPECT_EQ(api->EncryptStreamable(key, 0, Text(kMessage), 0, first), tuva::sOk);
    EXPECT_EQ(api->EncryptStreamable(key, 0, Text(kMessage), 0, second), tuva::sOk);
    EXPECT_EQ(first, second);
    EXPECT_EQ(api->DecryptStreamable(key, 0, first, 0, plain), tuva::sOk);
    EXPECT_EQ(plain, Text("> attack at dawn"));

    EXPECT_EQ(api->EncryptStreamable(key, 0, plain, 0, plain), tuva::eInvalidArgument);
    EXPECT_TRUE(Failed(api->DecryptStreamable(other, 0, first, 0, plain)));
    EXPECT_NE(tracer->lines().back().find("CryptDecrypt(static_cast<HCRYPTKEY>(key), "), std::string::npos);
    first.pop_back();
    EXPECT_TRUE(Failed(api->DecryptStreamable(key, 0, first, 0, plain)));
    EXPECT_TRUE(Failed(api->DecryptStreamable(key, 0, {}, 0, plain)));
    EXPECT_EQ(plain, Text("> attack at dawn"));
}

TEST_F(CryptoApiTest, RejectsInputInsideTheOutputVector) {
    const Handle rsa = Import(tuva::DecodeHexText(kRsaKey)), aes = Derive("seed");
    const ByteVector before(144, 'x');
    ByteVector out = before;
    const auto tail = std::span<const std::uint8_t>(out).subspan(16);
    EXPECT_EQ(api->EncryptBlockable(rsa, 0, tail, 0, out), tuva::eInvalidArgument);
    EXPECT_EQ(api->DecryptBlockable(rsa, 0, tail, 0, out), tuva::eInvalidArgument);
    EXPECT_EQ(api->EncryptStreamable(aes, 0, tail, 0, out), tuva::eInvalidArgument);
    EXPECT_EQ(api->DecryptStreamable(aes, 0, tail, 0, out), tuva::eInvalidArgument);
    EXPECT_EQ(out, before);
}

TEST_F(CryptoApiTest, TranslatesKeyParameters) {
    const Handle rsa = Import(tuva::DecodeHexText(kRsaKey)), aes = Derive("");
    const std::tuple<Handle, KeyParam, const char16_t*> cases[] = {
        {rsa, KeyParam::Algorithm, u"00000000"},   {aes, KeyParam::Algorithm, u"01000000"},
        {rsa, KeyParam::BlockLength, u"00040000"}, {aes, KeyParam::BlockLength, u"80000000"},
        {rsa, KeyParam::CipherMode, u"00000000"},  {aes, KeyParam::CipherMode, u"02000000"},
        {aes, KeyParam::KeyLength, u"00010000"},
    };
    ByteVector value;
    for (const auto& [key, parameter, expected] : cases) {
        EXPECT_EQ(api->GetKeyParam(key, parameter, value, 0), tuva::sOk);
        EXPECT_EQ(value, tuva::DecodeHexText(expected)) << static_cast<std::uint32_t>(parameter);
    }
    EXPECT_EQ(api->GetKeyParam(aes, KeyParam{5}, value, 0), tuva::eNotFound);

    EXPECT_EQ(api->SetKeyParam(aes, KeyParam::CipherMode, tuva::DecodeHexText(u"00000000"), 0), tuva::sOk);
    EXPECT_EQ(machine.Calls("CryptSetKeyParam"), 0);
    EXPECT_EQ(api->SetKeyParam(aes, KeyParam::CipherMode, tuva::DecodeHexText(u"01000000"), 0), tuva::sOk);
    EXPECT_EQ(api->GetKeyParam(aes, KeyParam::CipherMode, value, 0), tuva::sOk);
    EXPECT_EQ(value, tuva::DecodeHexText(u"01000000"));
    EXPECT_TRUE(Failed(api->SetKeyParam(aes, KeyParam::CipherMode, tuva::DecodeHexText(u"0100"), 0)));
    EXPECT_TRUE(Failed(api->SetKeyParam(aes, KeyParam::InitialisationVector, ByteVector(15), 0)));
    EXPECT_EQ(api->SetKeyParam(aes, KeyParam{5}, value, 0), tuva::eNotFound);

    // The key is the hash of empty data.
    EXPECT_EQ(
        Export(aes, KeyBlobType::PlainText),
        tuva::DecodeHexText(u"20000000e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"));
}

TEST_F(CryptoApiTest, RejectsDataAfterTheHashWasRead) {
    Handle hash = 0;
    ByteVector value;
    ASSERT_EQ(api->CreateHash(provider, hashAlgId::SHA1, 0, hash), tuva::sOk);
    EXPECT_EQ(api->HashData(hash, {}, 0), tuva::eInvalidArgument);
    EXPECT_EQ(api->HashData(hash, Text("abc"), 0), tuva::sOk);
    EXPECT_EQ(api->GetHashParam(hash, HashParam::Algorithm, 0, value), tuva::sOk);
    EXPECT_EQ(value, tuva::DecodeHexText(u"02000000"));
    EXPECT_EQ(api->GetHashValue(hash, value), tuva::sOk);
    EXPECT_EQ(value, tuva::DecodeHexText(u"a9993e364706816aba3e25717850c26c9cd0d89d"));
    EXPECT_TRUE(Failed(api->HashData(hash, Text("abc"), 0)));
    EXPECT_EQ(api->DestroyHash(hash), tuva::sOk);
    EXPECT_EQ(api->DestroyHash(hash), tuva::eInvalidHandle);
    EXPECT_NE(tracer->lines().back().find("SafeCryptoAPIProxyImpl::DestroyHash]"), std::string::npos);

    value.assign(100, 0);
    EXPECT_EQ(api->GenerateRandom(provider, 16, value), tuva::sOk);
    EXPECT_EQ(value.size(), 16);
}

TEST_F(CryptoApiTest, UnprotectsDataOnlyWithItsEntropy) {
    const ByteVector data = Text(kMessage), entropy = Text("salt");
    ByteVector blob = Text("old"), plain;
    EXPECT_EQ(api->ProtectData(data, entropy, 0, blob), tuva::sOk);
    EXPECT_EQ(api->UnprotectData(blob, entropy, 0, plain), tuva::sOk);
    EXPECT_EQ(plain, data);
    EXPECT_TRUE(Failed(api->UnprotectData(blob, data, 0, plain)));
    EXPECT_EQ(plain, data);

    ByteVector none;
    EXPECT_EQ(api->ProtectData(data, {}, 0, none), tuva::eInvalidArgument);
    EXPECT_EQ(api->ProtectData(data, {}, 0, plain), tuva::sOk);
    EXPECT_EQ(api->ProtectData(blob, entropy, 0, blob), tuva::eInvalidArgument);
    EXPECT_EQ(api->UnprotectData(blob, entropy, 0, plain), tuva::sOk);
}

TEST(CryptoApiProviderTest, ChoosesTheProviderForTheWindowsVersion) {
    struct Case {
        winapi::DWORD major, minor;
        const char* missing;
        bool needed;
    };
    const Case cases[] = {
        {5, 0, "Microsoft", false},  // uses the system's default provider
        {5, 1, "(Prototype)", true},
        {5, 2, "(Prototype)", false},
        {10, 0, "Microsoft Enhanced RSA and AES Cryptographic Provider", true},
    };
    for (const Case& test : cases) {
        winapi::Machine machine;
        machine.facts().SetVersion(test.major, test.minor, 1);
        const auto locator = tuva::Make<tuva::testing::Locator>();
        locator->Add<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>());
        const auto api = MakeSafeCryptoAPI(*locator);
        Handle provider = 0;
        machine.Fail("CryptAcquireContextW", {.error = 5, .about = test.missing});
        EXPECT_EQ(api->OpenAlgorithmProvider(provider), test.needed ? tuva::eAccessDenied : tuva::sOk);
    }
}

}  // namespace
}  // namespace huxwend_common::crypto_provider
