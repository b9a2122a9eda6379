#include "bl/crypto/password_hash.h"

#include <openssl/evp.h>
#include <openssl/md5.h>
#include <openssl/sha.h>

#include <algorithm>
#include <span>
#include <stdexcept>
#include <typeinfo>

#include "bl/crypto/crypto_module.h"
#include "tuva/base64.h"
#include "tuva/host/authentication_services.h"
#include "tuva/letter_case.h"
#include "tuva/secure.h"
#include "tuva/text.h"

namespace huxwend_common {
namespace {

using tuva::SecureBytes;
using tuva::string16_t;
using SecureText = tuva::SecureVector<char16_t>;

// --- Conversion to bytes ------------------------------------------------------------------------------

std::span<const std::uint8_t> Utf16Bytes(std::u16string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size() * sizeof(char16_t)};
}

// Combines a surrogate with any unit that follows, because stored hashes were computed this way.
SecureBytes Utf8Bytes(std::u16string_view text) {
    SecureBytes bytes(3 * text.size());
    std::size_t size = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        char32_t point = text[i];
        if (point >= 0xD800 && point <= 0xDFFF)
            point = ++i < text.size() ? 0x10000 + ((point & 0x3FF) << 10 | (text[i] & 0x3FF)) : 0xFFFD;
        size += tuva::text::EncodeUtf8(point, reinterpret_cast<char*>(bytes.data() + size));
    }
    bytes.resize(size);
    return bytes;
}

SecureText UpperHex(std::span<const std::uint8_t> bytes) {
    constexpr char16_t kDigits[] = u"0123456789ABCDEF";
    SecureText text;
    text.reserve(2 * bytes.size());
    for (const std::uint8_t byte : bytes) {
        text.push_back(kDigits[byte >> 4]);
        text.push_back(kDigits[byte & 0xF]);
    }
    return text;
}

std::u16string_view View(const SecureText& text) {
    return {text.data(), text.size()};
}

// Like the C runtime of Windows, also accepts full-width digits.
bool IsHexDigit(char16_t unit) {
    if (unit >= 0xFF01 && unit <= 0xFF5E) unit -= 0xFEE0;
    const char16_t lower = tuva::text::ToLowerAscii(unit);
    return (unit >= u'0' && unit <= u'9') || (lower >= 'a' && lower <= 'f');
}

std::uint8_t HexValue(char16_t digit) {
    if (digit >= 0x80) throw std::runtime_error("non hex char");
    return static_cast<std::uint8_t>(digit <= u'9' ? digit - u'0'
                                                   : tuva::text::ToLowerAscii(digit) - u'a' + 10);
}

// Decodes a hexadecimal salt. Each character of any other salt must fit into one byte.
SecureBytes SaltBytes(std::u16string_view salt) {
    SecureBytes bytes;
    if (std::ranges::all_of(salt, &IsHexDigit)) {
        for (std::size_t i = 0; i < salt.size(); i += 2) {
            if (i + 1 == salt.size()) throw std::runtime_error("non paired hex char");
            bytes.push_back(static_cast<std::uint8_t>(HexValue(salt[i]) << 4 | HexValue(salt[i + 1])));
        }
        return bytes;
    }
    for (const char16_t unit : salt) {
        if (unit > 0xFF) throw std::bad_cast();
        bytes.push_back(static_cast<std::uint8_t>(unit));
    }
    return bytes;
}

// --- Formats ------------------------------------------------------------------------------------------

// Returns a function of the crypto module. Throws if it is missing.
template <class Function>
Function& Resolve(const std::string& name) {
    auto* const function = CryptoSslLoader::Instance()->Resolve<Function>(name.c_str());
    if (!function) throw std::runtime_error(CryptoSslLoader::LastFailure());
    return *function;
}

template <class Context>
SecureBytes Digest(const std::string& name, std::size_t size, std::span<const std::uint8_t> data) {
    auto& init = Resolve<int(Context*)>(name + "_Init");
    auto& update = Resolve<int(Context*, const void*, std::size_t)>(name + "_Update");
    auto& final = Resolve<int(unsigned char*, Context*)>(name + "_Final");
    Context context;
    SecureBytes digest(size);
    const bool done =
        init(&context) && update(&context, data.data(), data.size()) && final(digest.data(), &context);
    tuva::Wipe(&context, sizeof(context));
    tuva::Check(done);
    return digest;
}

SecureBytes Md5Digest(std::span<const std::uint8_t> data) {
    return Digest<MD5_CTX>("MD5", MD5_DIGEST_LENGTH, data);
}

string16_t Sha256HexUpper(std::u16string_view text) {
    return string16_t(View(UpperHex(Digest<SHA256_CTX>("SHA256", SHA256_DIGEST_LENGTH, Utf16Bytes(text)))));
}

using Pbkdf2 = decltype(PKCS5_PBKDF2_HMAC);

SecureBytes DeriveBytes(Pbkdf2& function, const EVP_MD* digest, int iterations, std::size_t size,
                        std::span<const std::uint8_t> password, std::span<const std::uint8_t> salt) {
    SecureBytes derived(size);
    if (!function(reinterpret_cast<const char*>(password.data()), static_cast<int>(password.size()),
                  salt.data(), static_cast<int>(salt.size()), iterations, digest, static_cast<int>(size),
                  derived.data()))
        throw tuva::CheckResultFailedException(tuva::eInvalidResult) << "PKCS5_PBKDF2_HMAC failed";
    return derived;
}

string16_t HashLegacyMd5Sha256(std::u16string_view password, std::u16string_view salt) {
    SecureText text = UpperHex(Md5Digest(Utf16Bytes(password)));
    text.insert(text.end(), salt.begin(), salt.end());
    return Sha256HexUpper(View(text));
}

string16_t HashPbkdf2HmacSha512(std::u16string_view password, std::u16string_view salt) {
    constexpr int kIterations = 1000;  // stored hashes depend on it
    constexpr std::size_t kSize = 64;
    const EVP_MD* const digest = Resolve<const EVP_MD*()>("EVP_sha512")();
    return string16_t(View(UpperHex(DeriveBytes(Resolve<Pbkdf2>("PKCS5_PBKDF2_HMAC"), digest, kIterations,
                                                kSize, Utf16Bytes(password), SaltBytes(salt)))));
}

// Works without the crypto module.
string16_t HashPbkdf2HmacSha256(std::u16string_view password, std::u16string_view salt) {
    constexpr int kIterations = 1500;  // stored hashes depend on it
    constexpr std::size_t kSize = 32;
    const SecureBytes derived = DeriveBytes(PKCS5_PBKDF2_HMAC, EVP_sha256(), kIterations, kSize,
                                            Utf8Bytes(password), Utf8Bytes(salt));
    return tuva::text::Cast<string16_t>(tuva::text::EncodeBase64(derived));
}

}  // namespace

string16_t CalculatePasswordHash(std::u16string_view password, std::u16string_view salt,
                                 PasswordHashFormat format) {
    switch (format) {
        case PasswordHashFormat::Pbkdf2HmacSha512:
            return HashPbkdf2HmacSha512(password, salt);
        case PasswordHashFormat::Pbkdf2HmacSha256:
            return HashPbkdf2HmacSha256(password, salt);
        default:
            return HashLegacyMd5Sha256(password, salt);
    }
}

PasswordHashFormat GetPasswordHashFormat(tuva::IServiceLocator& locator) {
    const auto provider = tuva::TryGet<tuva::IPasswordHashFormatProvider>(locator);
    if (!provider) return PasswordHashFormat::LegacyMd5Sha256;
    std::uint32_t format = 0;
    tuva::Check(provider->GetHashFormat(format));
    return PasswordHashFormat{format};
}

}  // namespace huxwend_common
