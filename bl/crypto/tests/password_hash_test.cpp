/*
 * Checks password hashes in three formats against known values, the salts that are refused, the
 * functions needed from the crypto library and the choice of format by the host. The tests that
 * calculate hashes keep a simulated machine alive for the whole test, even where they don't
 * mention it again, because the calculation calls Windows or the loaded library.
 */
#include "bl/crypto/password_hash.h"

#include <gtest/gtest.h>

#include "tuva/host/authentication_services.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"

namespace huxwend_common {
namespace {

// The letter outside ASCII makes the hash depend on how the text is encoded.
constexpr char16_t kPassword[] = u"p\xE4ssword";

// The expected hashes were computed with another library.
TEST(PasswordHashTest, ComputesKnownHashesInAllFormats) {
    winapi::Machine machine;
    struct Case {
        PasswordHashFormat format;
        std::u16string_view password, salt, hash;
    };
    // The first two formats give uppercase hex, 64 digits for 32 bytes and 128 for 64; the third
    // gives Base64. The salt with \xE9 shows that text other than hex is accepted too. The last
    // password has a valid surrogate pair, then an unpaired surrogate before "A" and another at
    // the end. The "A" is written as \x41 because a plain A would be read as part of the preceding
    // escape.
    const Case cases[] = {
        {PasswordHashFormat::LegacyMd5Sha256, u"", u"",
         u"5A881DA880CD9AC2AD34C03811313658EA0212B3ED64699E2EE8EF8A19EECB52"},
        {PasswordHashFormat::LegacyMd5Sha256, kPassword, u"0A1b",
         u"A0F45288667F63D299B629EE783B1A9325E288DC0D4B986302C1A32B91FADDCF"},
        {PasswordHashFormat::Pbkdf2HmacSha512, u"", u"",
         u"CB93096C3A02BEEB1C5FAC36765C9011FE99F8D8EA62366048FC98CB98DFEA8F"
         u"4F8D3055A5EF9B7AF29773AD8252955469399D25D30A5331288928581FB86ECB"},
        {PasswordHashFormat::Pbkdf2HmacSha512, kPassword, u"0A1b",
         u"9B012ACF47E2FD015755B77215F3B5835E9331A212C850BD25E377396E5754CA"
         u"AAFA6BBBF8EEDCB4C3E41475C9F52D1B60955098DE310622E2AE52AECA09BC01"},
        {PasswordHashFormat::Pbkdf2HmacSha512, kPassword, u"0A1 \xE9",
         u"B667B9B49B32D1723CF2FA05BFE34B3B1FE3AC946CEC4FA2E708A17132A0C0AB"
         u"D44505AFA2699953D90E3082804C2E2A991423E054B5366CD67573F9A406EB6E"},
        {PasswordHashFormat::Pbkdf2HmacSha256, u"", u"", u"OivPiARgVhWgsqt4VDUC+5+pgkGfC8Rx+A4kMhmTTfL="},
        {PasswordHashFormat::Pbkdf2HmacSha256, kPassword, u"0A1b",
         u"bTNq8I8wkKZQ31/QKrbQL4w8MvHEdhMGVDxrApmJlYY="},
        {PasswordHashFormat::Pbkdf2HmacSha256, u"\xD83D\xDE00\xD800\x41\xD800", u"",
         u"MiqqNiayilwmJRAWTpWaO1zBii/En4FMP/zkt0sCo9Y="},
    };
    for (const Case& test : cases)
        EXPECT_EQ(CalculatePasswordHash(test.password, test.salt, test.format), test.hash);
    // An unknown format falls back to the legacy one, so the first case must remain the legacy
    // hash of an empty password and salt.
    EXPECT_EQ(CalculatePasswordHash(u"", u"", PasswordHashFormat{7}), cases[0].hash);
}

TEST(PasswordHashTest, RejectsInvalidSalts) {
    winapi::Machine machine;
    const auto hash = [](std::u16string_view salt) {
        return CalculatePasswordHash(kPassword, salt, PasswordHashFormat::Pbkdf2HmacSha512);
    };
    // Three hex digits leave half a byte over.
    EXPECT_THROW(hash(u"0A1"), std::runtime_error);
    EXPECT_THROW(hash(u"0\xFF11"), std::runtime_error);  // a full-width digit
    // Text that isn't hex needs characters that fit in one byte: \xE9 does, \x20AC doesn't, hence
    // the different exception.
    EXPECT_THROW(hash(u"salt \x20AC"), std::bad_cast);
}

TEST(PasswordHashTest, NeedsTheCryptoModuleExceptForTheNewestFormat) {
    winapi::Machine machine;
    // Each removed function breaks one of the two older formats.
    for (const char* name : {"MD5_Init", "EVP_sha512"})
        machine.modules().RemoveExport(u"crypto_ssl_1_1.dll", name);
    const auto hash = [](PasswordHashFormat format) { return CalculatePasswordHash(kPassword, u"", format); };
    EXPECT_THROW(hash(PasswordHashFormat::LegacyMd5Sha256), std::runtime_error);
    EXPECT_THROW(hash(PasswordHashFormat::Pbkdf2HmacSha512), std::runtime_error);
    // Base64 turns 32 bytes into 11 groups of 4 characters, 44 in all.
    EXPECT_EQ(hash(PasswordHashFormat::Pbkdf2HmacSha256).size(), 44);
}

// Sets the format even when it returns a failure, so a caller that ignored the result would go
// unnoticed by its value alone.
struct FormatProvider final : tuva::Implements<tuva::IPasswordHashFormatProvider> {
    tuva::result_t GetHashFormat(std::uint32_t& format) override {
        format = 2;
        return result;
    }
    tuva::result_t result = tuva::sOk;
};

TEST(PasswordHashTest, UsesTheFormatThatTheHostChooses) {
    const auto locator = tuva::Make<tuva::testing::Locator>();
    // Without a provider in the locator the legacy format applies.
    EXPECT_EQ(GetPasswordHashFormat(*locator), PasswordHashFormat::LegacyMd5Sha256);
    const auto provider = tuva::Make<FormatProvider>();
    locator->Add<tuva::IPasswordHashFormatProvider>(provider);
    EXPECT_EQ(GetPasswordHashFormat(*locator), PasswordHashFormat::Pbkdf2HmacSha256);
    // The locator refers to this same object, so the change affects the next call, where a failing
    // provider must cause an exception and not the legacy fallback.
    provider->result = tuva::eAccessDenied;
    EXPECT_THROW(GetPasswordHashFormat(*locator), tuva::CheckResultFailedException);
}

}  // namespace
}  // namespace huxwend_common
