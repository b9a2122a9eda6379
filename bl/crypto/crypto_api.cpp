#include "bl/crypto/crypto_api.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "checked_operation.h"
#include "crypto_calls.h"
#include "rsa_key_blob.h"
#include "tuva/windows/system.h"
#include "tuva/windows/windows_error.h"
#include "windows_handles.h"

namespace huxwend_common::crypto_provider {
namespace {

using tuva::Check;
using tuva::result_t;
using winapi::DWORD;
using winapi::HCRYPTHASH;
using winapi::HCRYPTKEY;
using winapi::HCRYPTPROV;
using windows_helpers::CheckWindows;

// --- Conversion to and from Windows values ------------------------------------------------------------

template <class Ours>
struct Row {
    Ours ours;
    DWORD windows;
};
constexpr Row<AlgId> kAlgorithms[] = {
    {AlgId::RSA, winapi::CALG_RSA_KEYX},
    {AlgId::AES256, winapi::CALG_AES_256},
    {AlgId::SHA1, winapi::CALG_SHA1},
    {AlgId::SHA256, winapi::CALG_SHA_256},
};
constexpr Row<KeyParam> kKeyParams[] = {
    {KeyParam::BlockLength, winapi::KP_BLOCKLEN},    {KeyParam::Algorithm, winapi::KP_ALGID},
    {KeyParam::InitialisationVector, winapi::KP_IV}, {KeyParam::CipherMode, winapi::KP_MODE},
    {KeyParam::KeyLength, winapi::KP_KEYLEN},
};
constexpr Row<HashParam> kHashParams[] = {
    {HashParam::Algorithm, winapi::HP_ALGID},
    {HashParam::Size, winapi::HP_HASHSIZE},
    {HashParam::Value, winapi::HP_HASHVAL},
};
constexpr Row<CipherMode> kCipherModes[] = {
    {CipherMode::None, 0},
    {CipherMode::ECB, winapi::CRYPT_MODE_ECB},
    {CipherMode::CBC, winapi::CRYPT_MODE_CBC},
};
constexpr Row<KeyBlobType> kBlobTypes[] = {
    {KeyBlobType::Public, winapi::PUBLICKEYBLOB},
    {KeyBlobType::Private, winapi::PRIVATEKEYBLOB},
    {KeyBlobType::PlainText, winapi::PLAINTEXTKEYBLOB},
    {KeyBlobType::Opaque, winapi::OPAQUEKEYBLOB},
};

template <class Ours, std::size_t N>
DWORD ToWindows(const Row<Ours> (&table)[N], Ours value) {
    const auto row = std::ranges::find(table, value, &Row<Ours>::ours);
    if (row == std::end(table)) throw tuva::CheckResultFailedException(tuva::eNotFound);
    return row->windows;
}

template <class Ours, std::size_t N>
Ours FromWindows(const Row<Ours> (&table)[N], DWORD value) {
    const auto row = std::ranges::find(table, value, &Row<Ours>::windows);
    if (row == std::end(table)) throw tuva::CheckResultFailedException(tuva::eNotFound);
    return row->ours;
}

DWORD ReadNumber(Bytes value) {
    DWORD number;
    Check(value.size() == sizeof(number));
    std::memcpy(&number, value.data(), sizeof(number));
    return number;
}

void WriteNumber(DWORD number, ByteVector& value) {
    value.resize(sizeof(number));
    std::memcpy(value.data(), &number, sizeof(number));
}

DWORD Size(Bytes data) {
    if (!std::in_range<DWORD>(data.size())) throw tuva::InvalidArgumentException(u"The data is too long");
    return static_cast<DWORD>(data.size());
}

// Calls a getter of Windows for the size first, and then for the data.
template <class Container, class Getter>
void ReadAll(Container& out, const calls::Getter& call, Getter getter) {
    DWORD size = 0;
    CheckWindows(getter(nullptr, &size), call.size);
    out.resize(size);
    CheckWindows(getter(out.data(), &size), call.data);
    out.resize(size);
}

void ReadKeyParam(HCRYPTKEY key, KeyParam parameter, DWORD flags, ByteVector& value) {
    ReadAll(value, calls::kGetKeyParam, [&](winapi::BYTE* data, DWORD* size) {
        return winapi::CryptGetKeyParam(key, ToWindows(kKeyParams, parameter), data, size, flags);
    });
}

DWORD ReadKeyNumber(HCRYPTKEY key, KeyParam parameter) {
    ByteVector value;
    ReadKeyParam(key, parameter, 0, value);
    return ReadNumber(value);
}

DWORD GetKeyLengthFlag(asymmetricKeyAlgId algorithm) {
    constexpr DWORD kBits = 1024;  // required by stored data and peers
    Check(algorithm == asymmetricKeyAlgId::RSA);
    return kBits << 16;
}

const winapi::WCHAR* CryptGetRsaAesProviderName(std::uint32_t osVersion) {
    if (osVersion == 0x0500) return nullptr;
    return osVersion < 0x0502 ? u"Microsoft Enhanced RSA and AES Cryptographic Provider (Prototype)"
                              : u"Microsoft Enhanced RSA and AES Cryptographic Provider";
}

DWORD CryptGetCryptoProviderType(std::uint32_t osVersion) {
    return osVersion == 0x0500 ? winapi::PROV_RSA_FULL : winapi::PROV_RSA_AES;
}

// --- Encryption ---------------------------------------------------------------------------------------

// Windows returns and expects the bytes of each piece in the reverse order of stored cipher texts.

DWORD PaddingFlag(std::uint32_t padding) {
    return padding == kPaddingOaep ? winapi::CRYPT_OAEP : 0;
}

std::size_t PaddingSize(std::uint32_t padding) {
    return padding == kPaddingOaep ? 42 : 11;
}

// Appends `size` bytes and passes them to `work`, which returns how many of them to keep. If it throws, wipes
// and removes them.
template <class Work>
void AppendWith(ByteVector& out, std::size_t size, Work work) {
    const std::size_t old = out.size();
    out.resize(old + size);
    try {
        out.resize(old + work(out.data() + old));
    } catch (...) {
        tuva::Wipe(out.data() + old, size);
        out.resize(old);
        throw;
    }
}

void CheckPiece(Bytes piece, const ByteVector& out) {
    Check(!piece.empty());
    // Input inside the output vector would move while the output grows.
    if (std::less()(piece.data(), out.data() + out.capacity()) &&
        std::less()(out.data(), piece.data() + piece.size()))
        throw tuva::InvalidArgumentException(u"The output vector is also the input");
}

void EncryptPiece(HCRYPTKEY key, Bytes piece, DWORD flags, ByteVector& out) {
    CheckPiece(piece, out);
    DWORD needed = Size(piece);
    CheckWindows(winapi::CryptEncrypt(key, {}, winapi::TRUE, flags, nullptr, &needed, 0),
                 calls::kEncryptedSize);
    AppendWith(out, std::max<std::size_t>(needed, piece.size()), [&](std::uint8_t* data) {
        std::ranges::copy(piece, data);
        DWORD used = Size(piece);
        CheckWindows(winapi::CryptEncrypt(key, {}, winapi::TRUE, flags, data, &used, needed),
                     calls::kEncrypt);
        std::reverse(data, data + used);
        return used;
    });
}

void DecryptPiece(HCRYPTKEY key, Bytes piece, DWORD flags, ByteVector& out) {
    CheckPiece(piece, out);
    AppendWith(out, piece.size(), [&](std::uint8_t* data) {
        std::ranges::reverse_copy(piece, data);
        DWORD used = Size(piece);
        CheckWindows(winapi::CryptDecrypt(key, {}, winapi::TRUE, flags, data, &used), calls::kDecrypt);
        return used;
    });
}

// Also calls `work` for empty data, so that empty data is rejected.
template <class Work>
void ForEachPiece(Bytes data, std::size_t size, Work work) {
    do {
        const Bytes piece = data.first(std::min(size, data.size()));
        work(piece);
        data = data.subspan(piece.size());
    } while (!data.empty());
}

struct ProtectionResult : winapi::DATA_BLOB {
    ProtectionResult() : DATA_BLOB{} {}
    ~ProtectionResult() {
        tuva::Wipe(pbData, cbData);
        winapi::LocalFree(pbData);
    }
};

// --- Implementation -----------------------------------------------------------------------------------

class SafeCryptoAPIProxyImpl final : public tuva::Implements<ISafeCryptoAPI> {
public:
    explicit SafeCryptoAPIProxyImpl(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "crypto_provider")) {}

    result_t GenerateSymmetricKeyFromData(Handle provider, symmetricKeyAlgId algorithm, Bytes data,
                                          std::uint32_t flags, Handle& key) override {
        return Locked(__func__, [&] {
            const HCRYPTPROV source{provider};
            ScopedHandle<HCRYPTHASH> hash(tracer_.get());
            CheckWindows(winapi::CryptCreateHash(source, winapi::CALG_SHA_256, {}, 0, hash.Put()),
                         calls::kCreateKeyHash);
            CheckWindows(winapi::CryptHashData(hash.get(), data.data(), Size(data), 0), calls::kHashData);
            HCRYPTKEY derived;
            CheckWindows(winapi::CryptDeriveKey(source, ToWindows(kAlgorithms, ToAlgId(algorithm)),
                                                hash.get(), flags | winapi::CRYPT_EXPORTABLE, &derived),
                         calls::kDeriveKey);
            key = static_cast<Handle>(derived);
        });
    }

    result_t GenerateKeyPair(Handle provider, asymmetricKeyAlgId algorithm, std::uint32_t flags,
                             Handle& key) override {
        return Locked(__func__, [&] {
            HCRYPTKEY generated;
            CheckWindows(winapi::CryptGenKey(HCRYPTPROV{provider}, ToWindows(kAlgorithms, ToAlgId(algorithm)),
                                             flags | winapi::CRYPT_EXPORTABLE | GetKeyLengthFlag(algorithm),
                                             &generated),
                         calls::kGenKey);
            key = static_cast<Handle>(generated);
        });
    }

    result_t DestroyKey(Handle key) override {
        return Locked(__func__,
                      [&] { CheckWindows(winapi::CryptDestroyKey(HCRYPTKEY{key}), calls::kDestroyKey); });
    }

    result_t ImportKey(Handle provider, Bytes data, AlgId algorithm, KeyBlobType type, std::uint32_t flags,
                       Handle& key) override {
        return Run(__func__, [&] {
            Require(!data.empty(), "data.size()");
            const winapi::BLOBHEADER head{static_cast<winapi::BYTE>(ToWindows(kBlobTypes, type)), 2, 0,
                                          ToWindows(kAlgorithms, algorithm)};
            tuva::SecureBytes blob(sizeof(head));
            std::memcpy(blob.data(), &head, sizeof(head));
            if (IsRsaKeyBlob(data)) {
                AppendWindowsRsaKey(data, blob);
            } else {
                blob.insert(blob.end(), data.begin(), data.end());
            }
            std::scoped_lock lock(mutex_);
            HCRYPTKEY imported;
            CheckWindows(
                winapi::CryptImportKey(HCRYPTPROV{provider}, blob.data(), Size(blob), {}, flags, &imported),
                calls::kImportKey);
            key = static_cast<Handle>(imported);
        });
    }

    result_t ExportKey(Handle key, Handle protectionKey, KeyBlobType type, std::uint32_t flags,
                       ByteVector& data) override {
        return Locked(__func__, [&] {
            tuva::SecureBytes blob;
            ReadAll(blob, calls::kExportKey, [&](winapi::BYTE* buffer, DWORD* size) {
                return winapi::CryptExportKey(HCRYPTKEY{key}, HCRYPTKEY{protectionKey},
                                              ToWindows(kBlobTypes, type), flags, buffer, size);
            });
            const Bytes body = Bytes(blob).subspan(sizeof(winapi::BLOBHEADER));
            if (IsRsaKeyBlob(body)) {
                WriteRsaKeyBlob(blob, data);
            } else {
                data.assign(body.begin(), body.end());
            }
        });
    }

    result_t CreateHash(Handle provider, hashAlgId algorithm, std::uint32_t flags, Handle& hash) override {
        return Locked(__func__, [&] {
            HCRYPTHASH created;
            CheckWindows(
                winapi::CryptCreateHash(HCRYPTPROV{provider}, ToWindows(kAlgorithms, ToAlgId(algorithm)), {},
                                        flags, &created),
                calls::kCreateHash);
            hash = static_cast<Handle>(created);
        });
    }

    result_t GetHashParam(Handle hash, HashParam parameter, std::uint32_t flags, ByteVector& value) override {
        return Locked(__func__, [&] {
            ReadAll(value, calls::kGetHashParam, [&](winapi::BYTE* data, DWORD* size) {
                return winapi::CryptGetHashParam(HCRYPTHASH{hash}, ToWindows(kHashParams, parameter), data,
                                                 size, flags);
            });
            if (parameter == HashParam::Algorithm) ConvertNumber(kAlgorithms, value);
        });
    }

    result_t GetHashValue(Handle hash, ByteVector& value) override {
        return GetHashParam(hash, HashParam::Value, 0, value);
    }

    result_t GetKeyParam(Handle key, KeyParam parameter, ByteVector& value, std::uint32_t flags) override {
        return Locked(__func__, [&] {
            ReadKeyParam(HCRYPTKEY{key}, parameter, flags, value);
            if (parameter == KeyParam::Algorithm) ConvertNumber(kAlgorithms, value);
            if (parameter == KeyParam::CipherMode) ConvertNumber(kCipherModes, value);
        });
    }

    result_t SetKeyParam(Handle key, KeyParam parameter, Bytes value, std::uint32_t flags) override {
        return Run(__func__, [&] {
            DWORD number = 0;  // if set, passed to Windows instead of `value`
            if (parameter == KeyParam::CipherMode) {
                const CipherMode mode{ReadNumber(value)};
                if (mode == CipherMode::None) return;
                number = ToWindows(kCipherModes, mode);
            }
            if (parameter == KeyParam::Algorithm) number = ToWindows(kAlgorithms, AlgId{ReadNumber(value)});
            std::scoped_lock lock(mutex_);
            // Windows reads a whole block, even if the value is shorter.
            if (parameter == KeyParam::InitialisationVector)
                Check(8 * value.size() >= ReadKeyNumber(HCRYPTKEY{key}, KeyParam::BlockLength));
            const auto* const data = number ? reinterpret_cast<const winapi::BYTE*>(&number) : value.data();
            CheckWindows(
                winapi::CryptSetKeyParam(HCRYPTKEY{key}, ToWindows(kKeyParams, parameter), data, flags),
                calls::kSetKeyParam);
        });
    }

    result_t HashData(Handle hash, Bytes data, std::uint32_t flags) override {
        return Locked(__func__, [&] {
            Require(!data.empty(), "data.size()");
            CheckWindows(winapi::CryptHashData(HCRYPTHASH{hash}, data.data(), Size(data), flags),
                         calls::kHashData);
        });
    }

    result_t DestroyHash(Handle hash) override {
        return Locked(__func__,
                      [&] { CheckWindows(winapi::CryptDestroyHash(HCRYPTHASH{hash}), calls::kDestroyHash); });
    }

    result_t EncryptBlockable(Handle handle, std::uint32_t padding, Bytes data, std::uint32_t flags,
                              ByteVector& out) override {
        return Run(__func__, [&] {
            const HCRYPTKEY key{handle};
            const std::size_t block = ReadKeyNumber(key, KeyParam::BlockLength) / 8;
            const std::size_t overhead = PaddingSize(padding);
            TUVA_TRACE(tracer_.get(), 700)
                << OperationName(kName, "EncryptBlockable").text << "Encryption Started " << data.size()
                << "\t blockLength " << block << "\t paddingLength " << overhead;
            Check(block > overhead);
            ForEachPiece(data, block - overhead,
                         [&](Bytes piece) { EncryptPiece(key, piece, flags | PaddingFlag(padding), out); });
        });
    }

    result_t DecryptBlockable(Handle handle, std::uint32_t padding, Bytes data, std::uint32_t flags,
                              ByteVector& out) override {
        return Run(__func__, [&] {
            const HCRYPTKEY key{handle};
            const std::size_t block = ReadKeyNumber(key, KeyParam::BlockLength) / 8;
            TUVA_TRACE(tracer_.get(), 700)
                << OperationName(kName, "DecryptBlockable").text << "Decryption Started " << data.size()
                << "\t blockLength " << block;
            Check(block > 0);
            const DWORD mode = ReadKeyNumber(key, KeyParam::CipherMode);
            Check(mode == 0 || mode == winapi::CRYPT_MODE_CBC);
            const bool inPairs = mode == winapi::CRYPT_MODE_CBC && data.size() >= 2 * block;
            CheckPiece(data, out);
            out.reserve(out.size() + data.size());  // growing would leave plain text in freed memory
            ForEachPiece(data, inPairs ? 2 * block : block,
                         [&](Bytes piece) { DecryptPiece(key, piece, flags | PaddingFlag(padding), out); });
        });
    }

    result_t EncryptStreamable(Handle key, std::uint32_t padding, Bytes data, std::uint32_t flags,
                               ByteVector& out) override {
        return Locked(__func__, [&] {
            TUVA_TRACE(tracer_.get(), 700)
                << OperationName(kName, "EncryptStreamable").text << "Streamable Encryption Started\t key=0x"
                << tuva::trace::hex << key;
            ScopedHandle<HCRYPTKEY> copy(tracer_.get());
            CheckWindows(winapi::CryptDuplicateKey(HCRYPTKEY{key}, nullptr, 0, copy.Put()),
                         calls::kDuplicateKey);
            EncryptPiece(copy.get(), data, flags | PaddingFlag(padding), out);
        });
    }

    result_t DecryptStreamable(Handle key, std::uint32_t padding, Bytes data, std::uint32_t flags,
                               ByteVector& out) override {
        return Locked(__func__, [&] {
            TUVA_TRACE(tracer_.get(), 700)
                << OperationName(kName, "DecryptStreamable").text << "Streamable Decryption Started\t key=0x"
                << tuva::trace::hex << key;
            ScopedHandle<HCRYPTKEY> copy(tracer_.get());
            CheckWindows(winapi::CryptDuplicateKey(HCRYPTKEY{key}, nullptr, 0, copy.Put()),
                         calls::kDuplicateKey);
            DecryptPiece(copy.get(), data, flags | PaddingFlag(padding), out);
        });
    }

    result_t GenerateRandom(Handle provider, std::uint32_t length, ByteVector& bytes) override {
        return Locked(__func__, [&] {
            bytes.resize(length);
            CheckWindows(winapi::CryptGenRandom(HCRYPTPROV{provider}, length, bytes.data()),
                         calls::kGenRandom);
        });
    }

    result_t OpenAlgorithmProvider(Handle& provider) override {
        return Locked(__func__, [&] {
            const std::uint32_t version = tuva::system::GetOsVersionCode();
            HCRYPTPROV opened;
            CheckWindows(winapi::CryptAcquireContextW(&opened, nullptr, CryptGetRsaAesProviderName(version),
                                                      CryptGetCryptoProviderType(version),
                                                      winapi::CRYPT_VERIFYCONTEXT),
                         calls::kAcquireContext);
            provider = static_cast<Handle>(opened);
        });
    }

    result_t CloseAlgorithmProvider(Handle provider) override {
        return Locked(__func__, [&] {
            CheckWindows(winapi::CryptReleaseContext(HCRYPTPROV{provider}, 0), calls::kReleaseContext);
        });
    }

    result_t ProtectData(Bytes data, Bytes entropy, std::uint32_t flags, ByteVector& out) override {
        return Locked(__func__, [&] {
            // Vectors without memory count as the same vector.
            Require(data.data() != out.data(), "data.begin() != outData.begin()");
            Require(entropy.data() != out.data(), "enthropy.begin() != outData.begin()");
            Protect(&winapi::CryptProtectData, data, entropy, flags, out);
        });
    }

    result_t UnprotectData(Bytes data, Bytes entropy, std::uint32_t flags, ByteVector& out) override {
        return Locked(__func__, [&] {
            Require(data.data() != out.data(), "data.data() != outData.data()");
            Require(entropy.data() != out.data(), "enthropy.data() != outData.data()");
            Protect(&winapi::CryptUnprotectData, data, entropy, flags, out);
        });
    }

private:
    static constexpr char kName[] = "crypto_provider::SafeCryptoAPIProxyImpl";

    template <class Function>
    static void Protect(Function* protectOrUnprotect, Bytes data, Bytes entropy, DWORD flags,
                        ByteVector& out) {
        // Everything goes into a single blob, because several blobs in a row couldn't be separated again.
        const winapi::DATA_BLOB in{Size(data), const_cast<std::uint8_t*>(data.data())};
        const winapi::DATA_BLOB extra{Size(entropy), const_cast<std::uint8_t*>(entropy.data())};
        ProtectionResult result;
        CheckWindows(protectOrUnprotect(&in, nullptr, &extra, nullptr, nullptr, flags, &result),
                     calls::kProtect);
        out.assign(result.pbData, result.pbData + result.cbData);
    }

    template <class Ours, std::size_t N>
    static void ConvertNumber(const Row<Ours> (&table)[N], ByteVector& value) {
        WriteNumber(static_cast<DWORD>(FromWindows(table, ReadNumber(value))), value);
    }

    template <class Action>
    result_t Run(const char* operation, Action action) noexcept {
        return RunOperation(tracer_.get(), kName, operation, action);
    }

    template <class Action>
    result_t Locked(const char* operation, Action action) noexcept {
        return Run(operation, [&] {
            std::scoped_lock lock(mutex_);
            action();
        });
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::mutex mutex_;
};

}  // namespace

AlgId ToAlgId(symmetricKeyAlgId algorithm) {
    Check(algorithm == symmetricKeyAlgId::AES256);
    return AlgId::AES256;
}
AlgId ToAlgId(asymmetricKeyAlgId algorithm) {
    Check(algorithm == asymmetricKeyAlgId::RSA);
    return AlgId::RSA;
}
AlgId ToAlgId(hashAlgId algorithm) {
    Check(algorithm == hashAlgId::SHA1 || algorithm == hashAlgId::SHA256);
    return algorithm == hashAlgId::SHA1 ? AlgId::SHA1 : AlgId::SHA256;
}
AlgId ToAlgId(randomAlgId algorithm) {
    Check(algorithm == randomAlgId::SecureRandom);
    return AlgId::SecureRandom;
}

tuva::InterfacePtr<ISafeCryptoAPI> MakeSafeCryptoAPI(tuva::IServiceLocator& locator) {
    return tuva::Make<SafeCryptoAPIProxyImpl>(locator);
}

}  // namespace huxwend_common::crypto_provider
