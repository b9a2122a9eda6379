#include "bl/crypto/signature.h"

#include <algorithm>
#include <cstring>

#include "tuva/exception.h"
#include "tuva/secure.h"
#include "tuva/text.h"
#include "tuva/windows/principals.h"
#include "windows_handles.h"

namespace signature_helper {
namespace {

using huxwend_common::crypto_provider::ScopedHandle;

std::span<const std::uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

void Require(winapi::BOOL done, const char* problem) {
    if (done) return;
    const tuva::string8_t error = tuva::ToString(winapi::GetLastError(), {.base = 16});
    throw tuva::RuntimeError() << "signature_helper " << problem << " (error " << error << ")";
}

// Windows imports HMAC keys of any length as RC2 keys.
tuva::SecureBytes KeyBlob(std::span<const std::uint8_t> key) {
    constexpr std::size_t kPadding = 3;
    const winapi::BLOBHEADER head{winapi::PLAINTEXTKEYBLOB, 2, 0, winapi::CALG_RC2};
    const auto length = static_cast<winapi::DWORD>(key.size());
    tuva::SecureBytes blob(sizeof(head) + sizeof(length) + key.size() + kPadding);
    std::memcpy(blob.data(), &head, sizeof(head));
    std::memcpy(blob.data() + sizeof(head), &length, sizeof(length));
    std::ranges::copy(key, blob.begin() + sizeof(head) + sizeof(length));
    return blob;
}

}  // namespace

tuva::string8_t GetSignatureString(std::string_view text) {
    const tuva::string8_t secret = tuva::security::GetMachineDomainSid();
    tuva::Check(!secret.empty());  // otherwise, the ID would change
    return tuva::FormatGuid(GetSignature(Bytes(text), Bytes(secret)));
}

tuva::Guid GetSignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> key) {
    constexpr const char* kNoContext = "Failed to get crypt context";
    constexpr const char* kNoSignature = "Failed to get signature";
    tuva::ITracer* const tracer = tuva::ModuleTracer();

    winapi::WCHAR name[0x400];
    winapi::DWORD size = sizeof(name);
    Require(winapi::CryptGetDefaultProviderW(winapi::PROV_RSA_FULL, nullptr, winapi::CRYPT_MACHINE_DEFAULT,
                                             name, &size),
            kNoContext);
    ScopedHandle<winapi::HCRYPTPROV> provider(tracer);
    Require(winapi::CryptAcquireContextW(provider.Put(), nullptr, name, winapi::PROV_RSA_FULL,
                                         winapi::CRYPT_VERIFYCONTEXT),
            kNoContext);

    const tuva::SecureBytes blob = KeyBlob(key);
    ScopedHandle<winapi::HCRYPTKEY> imported(tracer);
    Require(winapi::CryptImportKey(provider.get(), blob.data(), static_cast<winapi::DWORD>(blob.size()), {},
                                   winapi::CRYPT_IPSEC_HMAC_KEY, imported.Put()),
            "Failed to create key");

    ScopedHandle<winapi::HCRYPTHASH> hash(tracer);
    const winapi::HMAC_INFO inner{.HashAlgid = winapi::CALG_MD5};
    tuva::Guid signature;
    size = signature.size();
    Require(winapi::CryptCreateHash(provider.get(), winapi::CALG_HMAC, imported.get(), 0, hash.Put()) &&
                winapi::CryptSetHashParam(hash.get(), winapi::HP_HMAC_INFO,
                                          reinterpret_cast<const winapi::BYTE*>(&inner), 0) &&
                winapi::CryptHashData(hash.get(), data.data(), static_cast<winapi::DWORD>(data.size()), 0) &&
                winapi::CryptGetHashParam(hash.get(), winapi::HP_HASHVAL, signature.data(), &size, 0),
            kNoSignature);
    return signature;
}

}  // namespace signature_helper
