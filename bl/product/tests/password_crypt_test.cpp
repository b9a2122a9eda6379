/*
 * Checks the password service: texts survive encryption and decryption, damaged or foreign input
 * is refused without touching the output, and no password reaches the traces. The fixture creates
 * the service through its registration object, with the crypto API already in the locator.
 */
#include "bl/product/password_crypt.h"

#include "bl/core/package.h"
#include "bl/crypto/crypto_api.h"
#include "testing/logic_test.h"

namespace bl::product {

// These stay outside the unnamed namespace, where the declarations would name different objects.
extern const product_platform::ServiceObject kCryptoHelperProviderService, kPaswordCrypt;

namespace {

using namespace product_platform;
using namespace tuva;
using enum secure::crypt_mode;

struct PasswordCryptTest : vesp::LogicTest {
    PasswordCryptTest() {
        Put(huxwend_common::crypto_provider::MakeSafeCryptoAPI(*locator));
        crypt = kPaswordCrypt.create(*locator).As<IPasswordCrypt>();
    }
    InterfacePtr<IPasswordCrypt> crypt;
};

TEST_F(PasswordCryptTest, RestoresEncryptedTextsAndKeepsEmptyOnes) {
    // The key symbol takes two UTF-16 units, so surrogate pairs are covered as well.
    for (const string16_t& password : {string16_t(u"s\u00E9cret \U0001F511"), string16_t()}) {
        string16_t text = password;
        EXPECT_EQ(crypt->Crypt(text, Encrypt), sOk);
        // Only the empty text may equal its encrypted form.
        EXPECT_EQ(text == password, password.empty());
        EXPECT_EQ(crypt->LegacyCryptoHelperCryptPassword(text, Decrypt), sOk);
        EXPECT_EQ(text, password);

        // Both outputs start with old content, so the empty password shows that they are really
        // cleared.
        vector_t<std::uint8_t> bytes{1};
        text = u"old";
        EXPECT_EQ(crypt->Protect(password, bytes), sOk);
        EXPECT_EQ(bytes.empty(), password.empty());
        EXPECT_EQ(crypt->Unprotect(bytes, text), sOk);
        EXPECT_EQ(text, password);
    }
}

TEST_F(PasswordCryptTest, DistinguishesForeignBlocksFromDamagedOnes) {
    vector_t<std::uint8_t> bytes;
    ASSERT_EQ(crypt->Protect(u"secret", bytes), sOk);
    string16_t text = u"as before";
    // Flips one bit in each byte in turn. Damage in the first four bytes makes the block look
    // foreign, which gives eNotSupported. Later damage must give a different error.
    for (std::size_t at = 0; at < bytes.size(); ++at) {
        auto damaged = bytes;
        damaged[at] ^= 0x40;
        const result_t result = crypt->Unprotect(damaged, text);
        EXPECT_TRUE(Failed(result)) << at;
        EXPECT_EQ(result == eNotSupported, at < 4) << at;
    }
    EXPECT_EQ(text, u"as before");

    for (const string16_t foreign : {u"clear text!", u"AAAAAAAA", u"VlBDAQ=="}) {
        text = foreign;
        const result_t result = crypt->LegacyCryptoHelperCryptPassword(text, Decrypt);
        EXPECT_TRUE(Failed(result));
        // The legacy function must not report foreign text as eNotSupported, as Unprotect does
        // above.
        EXPECT_NE(result, eNotSupported);
        EXPECT_EQ(text, foreign);
    }
}

TEST_F(PasswordCryptTest, LeavesTheTextUnchangedAndUntracedOnFailure) {
    machine.Fail("CryptProtectData", {.error = 50});
    string16_t text = u"secret";
    EXPECT_EQ(crypt->Crypt(text, Encrypt), eInvalidSignature);
    // There is no such mode, so the argument is refused.
    EXPECT_EQ(crypt->Crypt(text, secure::crypt_mode{2}), eInvalidArgument);
    EXPECT_EQ(text, u"secret");
    EXPECT_THAT(Traces(), ::testing::Not(::testing::HasSubstr("secret")));
}

TEST_F(PasswordCryptTest, CreatesThePasswordServiceForTheTaskManager) {
    Put(crypt);
    const auto helper = kCryptoHelperProviderService.create(*locator).As<ICryptoHelperService>();
    InterfacePtr<IPasswordCrypt> slot;
    // The service comes back through an untyped slot and must be the registered instance.
    EXPECT_EQ(helper->CreateService(slot.PutVoid()), sOk);
    EXPECT_EQ(slot, crypt);
    EXPECT_EQ(helper->CreateService(nullptr), eInvalidArgument);
}

}  // namespace
}  // namespace bl::product
