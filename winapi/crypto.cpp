/*
 * Implements the CryptoAPI calls on top of OpenSSL: providers, hashes, keys, encryption and
 * protected data. Objects sit in a shared handle table, and a call holds a shared pointer to the
 * one it works on. A provider must be acquired before hashes or keys can be made, and a SHA-256
 * hash can become an AES key. Opaque key blobs and protected data use the same sealing format,
 * under keys derived from one secret kept in the machine's store.
 */
#include "winapi/crypto.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel.h"

namespace winapi {
namespace {

constexpr std::size_t kAesKeySize = 32;
constexpr std::size_t kAesBlockSize = 16;
// This stays 255 below the largest int, so adding one AES padding block to an accepted size can't
// overflow.
constexpr DWORD kLargestInput = 0x7FFFFF00;  // OpenSSL takes sizes as int

// Bytes that are wiped on destruction.
struct Secret {
    explicit Secret(std::size_t size = 0) : bytes(size) {}
    Secret(const BYTE* data, std::size_t size) : bytes(data, data + size) {}
    // Declaring the copy and the destructor suppresses the implicit moves. Assigning from a
    // temporary therefore copies the bytes, and the temporary wipes its own.
    Secret(const Secret&) = default;
    // Uses the capacity, not the size, because RunRsa shrinks its output buffer and bytes past the
    // new end would otherwise stay in memory.
    ~Secret() { OPENSSL_cleanse(bytes.data(), bytes.capacity()); }

    BYTE* data() { return bytes.data(); }
    const BYTE* data() const { return bytes.data(); }
    std::size_t size() const { return bytes.size(); }

    std::vector<BYTE> bytes;
};

// Makes the free function part of the type, so the pointers below store no deleter of their own.
template <auto Free>
struct Deleter {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, Deleter<&EVP_CIPHER_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, Deleter<&EVP_MD_CTX_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Deleter<&EVP_PKEY_CTX_free>>;
using KeyPair = std::shared_ptr<EVP_PKEY>;

// Takes over the caller's reference. A null pair gives a pointer that tests false, which
// CryptGenKey uses to detect failure, and EVP_PKEY_free accepts null.
KeyPair Own(EVP_PKEY* pair) {
    return {pair, &EVP_PKEY_free};
}

struct Provider final : Object {
    std::string Describe() const override { return "Crypto provider"; }
};

// Either `pair` or `secret` is filled, as the algorithm decides. Copying a key copies its secret,
// mode and IV but shares the RSA pair, which no call changes once it is set.
struct Key final : Object {
    std::string Describe() const override { return "Crypto key"; }
    bool IsRsa() const { return algorithm == CALG_RSA_KEYX; }
    DWORD Bits() const {
        // A 32-byte secret gives 256 bits.
        return static_cast<DWORD>(IsRsa() ? EVP_PKEY_get_bits(pair.get()) : 8 * secret.size());
    }

    ALG_ID algorithm = 0;
    bool exportable = false;
    KeyPair pair;   // RSA
    Secret secret;  // all other algorithms
    DWORD mode = CRYPT_MODE_CBC;
    // Zero until KP_IV is set. Encryption reads it without updating it, so each call starts from
    // the same IV.
    std::array<BYTE, kAesBlockSize> iv{};
};

// Null means an unsupported algorithm, which the callers report as NTE_BAD_ALGID.
const EVP_MD* DigestOf(ALG_ID algorithm) {
    switch (algorithm) {
        case CALG_MD5:
            return EVP_md5();
        case CALG_SHA1:
            return EVP_sha1();
        case CALG_SHA_256:
            return EVP_sha256();
        default:
            return nullptr;
    }
}

// Passes through up to three states: no context (an HMAC without its digest), running, and
// finished. Data is accepted only while running.
struct Hash final : Object {
    std::string Describe() const override { return "Crypto hash"; }

    // Replaces any earlier context. `algorithm` must be set first, and `hmacKey` too for an HMAC,
    // because they choose the kind of context and its key.
    bool Start(const EVP_MD* digest) {
        context.reset(EVP_MD_CTX_new());
        if (algorithm != CALG_HMAC) return EVP_DigestInit(context.get(), digest);
        return EVP_DigestSignInit(context.get(), nullptr, digest, nullptr, hmacKey.get());
    }
    // An unfinished hash needs a context here, so callers must rule out a null one first.
    DWORD Size() const {  // a finished context no longer knows its size
        return static_cast<DWORD>(IsFinished() ? value.size() : EVP_MD_CTX_get_size(context.get()));
    }
    bool IsFinished() const { return value.size() > 0; }
    // Can be called repeatedly: the first call closes the context and keeps the value, and later
    // calls return that same value.
    const Secret& Finish() {
        if (IsFinished()) return value;
        // Size() must be read before this resize, because a nonempty value already counts as
        // finished.
        value.bytes.resize(Size());
        std::size_t size = value.size();
        // The final call must match the way Start opened the context: a keyed signature for an
        // HMAC, a plain digest otherwise.
        if (algorithm == CALG_HMAC) {
            EVP_DigestSignFinal(context.get(), value.data(), &size);
        } else {
            EVP_DigestFinal(context.get(), value.data(), nullptr);
        }
        return value;
    }

    ALG_ID algorithm = 0;
    KeyPair hmacKey;
    DigestContext context;  // null for an HMAC until HP_HMAC_INFO is set
    Secret value;           // empty until finished; keys are derived from it
};

// The returned pointer keeps the object alive for the whole call, even if its handle is closed
// meanwhile. Callers treat null as an invalid handle.
template <class T, class Handle>
std::shared_ptr<T> Find(Handle handle) {
    return Parts().handles.Find<T>(handle).object;
}

// Always returns TRUE, so that callers can end with it. The object gets its handle only here,
// after all their checks have passed.
template <class Handle>
BOOL HandOut(std::shared_ptr<Object> object, const char* function, Handle* handle) {
    *handle = Parts().handles.Add<Handle>(std::move(object), 0, function);
    return TRUE;
}

// Takes the number by value, which gives constants and computed results an address to copy from.
BOOL Answer(DWORD number, void* buffer, DWORD* size) {
    return AnswerData(&number, sizeof(number), buffer, size);
}

}  // namespace

// --- Providers ----------------------------------------------------------------------------------------

namespace {

struct ProviderName {
    DWORD type;
    std::u16string_view name;
};
// Type and name must both match one row, so a PROV_RSA_FULL name is refused with type
// PROV_RSA_AES.
constexpr ProviderName kProviders[] = {
    {PROV_RSA_FULL, u"Microsoft Strong Cryptographic Provider"},
    {PROV_RSA_FULL, u"Microsoft Enhanced Cryptographic Provider v1.0"},
    {PROV_RSA_FULL, u"Microsoft Base Cryptographic Provider v1.0"},
    {PROV_RSA_AES, u"Microsoft Enhanced RSA and AES Cryptographic Provider"},
    {PROV_RSA_AES, u"Microsoft Enhanced RSA and AES Cryptographic Provider (Prototype)"},
};

std::optional<std::u16string> DefaultProvider(DWORD type) {
    char key[4];
    // The registry key has three digits, so type 1 becomes "001" and type 24 becomes "024". The
    // remainder keeps the text within the four-byte buffer, including its terminator.
    std::snprintf(key, sizeof(key), "%03u", type % 1000);
    return Parts().registry.GetText(
        u"HKLM\\SOFTWARE\\Microsoft\\Cryptography\\Defaults\\Provider Types\\Type " + ToUtf16(key), u"Name");
}

}  // namespace

BOOL CryptAcquireContextW(HCRYPTPROV* provider, const WCHAR* container, const WCHAR* name, DWORD type,
                          DWORD flags) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail(error);
    if (container || flags != CRYPT_VERIFYCONTEXT) return Fail(ERROR_NOT_SUPPORTED);
    // Without a name the registry supplies the default for this type, and that name must still
    // pass the table check below.
    const auto wanted = name ? std::u16string(name) : DefaultProvider(type);
    if (!wanted) return Fail(NTE_PROV_TYPE_NOT_DEF);
    const bool known = std::ranges::any_of(
        kProviders, [&](const ProviderName& known) { return known.type == type && known.name == *wanted; });
    return known ? HandOut(std::make_shared<Provider>(), __func__, provider) : Fail(NTE_KEYSET_NOT_DEF);
}

BOOL CryptReleaseContext(HCRYPTPROV provider, DWORD) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<Provider>(provider);
}

BOOL CryptGetDefaultProviderW(DWORD type, DWORD*, DWORD, WCHAR* name, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto provider = DefaultProvider(type);
    if (!provider) return Fail(NTE_PROV_TYPE_NOT_DEF);
    // The size is in bytes and includes the terminator: a name of 39 characters needs 80 bytes.
    return AnswerData(provider->c_str(), (provider->size() + 1) * sizeof(WCHAR), name, size);
}

BOOL CryptGenRandom(HCRYPTPROV provider, DWORD size, BYTE* buffer) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Find<Provider>(provider)) return Fail(ERROR_INVALID_HANDLE);
    // Must come before the cast to int below, which would turn larger sizes negative.
    if (size > kLargestInput) return Fail(ERROR_INVALID_PARAMETER);
    return RAND_bytes(buffer, static_cast<int>(size)) == 1 ? TRUE : Fail(NTE_FAIL);
}

// --- Hashes -------------------------------------------------------------------------------------------

BOOL CryptCreateHash(HCRYPTPROV provider, ALG_ID algorithm, HCRYPTKEY key, DWORD, HCRYPTHASH* hash) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Find<Provider>(provider)) return Fail(ERROR_INVALID_HANDLE);
    auto created = std::make_shared<Hash>();
    created->algorithm = algorithm;
    if (algorithm == CALG_HMAC) {
        const auto hmacKey = Find<Key>(key);
        if (!hmacKey) return Fail(ERROR_INVALID_HANDLE);
        // OpenSSL copies the key bytes, so the hash keeps working after the key handle is
        // destroyed. No context is created yet, because the digest arrives later through
        // HP_HMAC_INFO.
        created->hmacKey = Own(EVP_PKEY_new_raw_private_key(EVP_PKEY_HMAC, nullptr, hmacKey->secret.data(),
                                                            hmacKey->secret.size()));
    } else if (const EVP_MD* digest = DigestOf(algorithm)) {
        if (!created->Start(digest)) return Fail(NTE_FAIL);
    } else {
        return Fail(NTE_BAD_ALGID);
    }
    return HandOut(std::move(created), __func__, hash);
}

BOOL CryptHashData(HCRYPTHASH handle, const BYTE* data, DWORD size, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto hash = Find<Hash>(handle);
    if (!hash) return Fail(ERROR_INVALID_HANDLE);
    // Refuses an HMAC that has no digest yet, and a hash whose value was already read or used to
    // derive a key.
    if (!hash->context || hash->IsFinished()) return Fail(NTE_BAD_HASH_STATE);
    return EVP_DigestUpdate(hash->context.get(), data, size) ? TRUE : Fail(NTE_FAIL);
}

BOOL CryptGetHashParam(HCRYPTHASH handle, DWORD parameter, BYTE* data, DWORD* size, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto hash = Find<Hash>(handle);
    if (!hash) return Fail(ERROR_INVALID_HANDLE);
    // Answered before the context check, because the algorithm is known even for an HMAC that has
    // not started.
    if (parameter == HP_ALGID) return Answer(hash->algorithm, data, size);
    if (!hash->context) return Fail(NTE_BAD_HASH_STATE);
    if (parameter == HP_HASHSIZE) return Answer(hash->Size(), data, size);
    if (parameter != HP_HASHVAL) return Fail(NTE_BAD_TYPE);
    // Finishing the hash would bar further data, so it happens only when the value can really be
    // delivered. For SHA-256, a null buffer or one of 20 bytes leaves the hash running, and 32
    // bytes finish it.
    const bool fits = data && *size >= hash->Size();
    // Size() is the same before and after Finish(), so the order in which these arguments are
    // evaluated doesn't matter.
    return AnswerData(fits ? hash->Finish().data() : nullptr, hash->Size(), data, size);
}

BOOL CryptSetHashParam(HCRYPTHASH handle, DWORD parameter, const BYTE* data, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto hash = Find<Hash>(handle);
    if (!hash) return Fail(ERROR_INVALID_HANDLE);
    if (parameter != HP_HMAC_INFO || hash->algorithm != CALG_HMAC) return Fail(NTE_BAD_TYPE);
    // Copied out because `data` may not be aligned for the structure. The caller must supply a
    // whole HMAC_INFO, of which only HashAlgid is used.
    HMAC_INFO info;
    std::memcpy(&info, data, sizeof(info));
    const EVP_MD* digest = DigestOf(info.HashAlgid);
    if (!digest) return Fail(NTE_BAD_ALGID);
    // This is what makes an HMAC ready for data. Setting the parameter again while it is running
    // starts over and drops the data hashed so far.
    return hash->Start(digest) ? TRUE : Fail(NTE_FAIL);
}

BOOL CryptDestroyHash(HCRYPTHASH hash) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<Hash>(hash);
}

// --- Sealing ------------------------------------------------------------------------------------------

namespace {

constexpr std::size_t kNonceSize = 12;
constexpr std::size_t kTagSize = 16;
// The layout is a 12-byte nonce, a 16-byte tag, then the encrypted bytes. GCM doesn't pad, so
// sealing adds exactly 28 bytes.
constexpr std::size_t kSealSize = kNonceSize + kTagSize;  // precedes the sealed data

// Returns the secret behind all data that only this machine can read. Created once per machine.
std::shared_ptr<const Secret> MachineSecret() {
    static PerMachine<std::shared_ptr<const Secret>> kept;
    return kept.Get([] {
        constexpr std::string_view kName = "crypto:key";
        Store& store = Parts().store;
        auto secret = std::make_shared<Secret>(kAesKeySize);
        bool found = false;
        store.ForEach(kName, [&](std::string_view, std::string_view value) {
            // A value of the wrong length is ignored, which keeps the copy below within the
            // buffer. If several values fit, the last one wins.
            if (value.size() != secret->size()) return;
            std::memcpy(secret->data(), value.data(), value.size());
            found = true;
        });
        // Storing the new secret lets later runs read data sealed now. If the stored value is
        // lost, existing opaque blobs and protected data can no longer be opened.
        if (!found) {
            RAND_bytes(secret->data(), static_cast<int>(secret->size()));
            store.Put(kName, {reinterpret_cast<const char*>(secret->data()), secret->size()});
        }
        return std::shared_ptr<const Secret>(std::move(secret));
    });
}

// Derives a separate key for each purpose.
Secret DeriveKey(const Secret& from, const void* purpose, std::size_t size) {
    // HMAC-SHA-256 yields 32 bytes, exactly one AES-256 key. The parent secret is the HMAC key and
    // the purpose is the message, which may be empty.
    Secret key(kAesKeySize);
    HMAC(EVP_sha256(), from.data(), static_cast<int>(from.size()), static_cast<const BYTE*>(purpose), size,
         key.data(), nullptr);
    return key;
}

// Encrypts `size` bytes at `out + kSealSize` in place.
bool Seal(const Secret& key, BYTE* out, std::size_t size) {
    const CipherContext context(EVP_CIPHER_CTX_new());
    // The caller must have placed the plain bytes here already and must provide kSealSize bytes in
    // front of them.
    BYTE* const data = out + kSealSize;
    int done = 0;
    // The order matters: the nonce at `out` must exist before it is used as the IV, and the tag is
    // available only after the final step. A fresh nonce for each call is essential, because GCM
    // loses its protection if one repeats under the same key. Twelve bytes is the default GCM
    // nonce length, so it needs no setting.
    return RAND_bytes(out, kNonceSize) == 1 &&
           EVP_EncryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.data(), out) &&
           EVP_EncryptUpdate(context.get(), data, &done, data, static_cast<int>(size)) &&
           EVP_EncryptFinal_ex(context.get(), data + done, &done) &&
           EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize, out + kNonceSize);
}

// Returns false and wipes `plain` if the bytes were changed or sealed with another key.
bool Unseal(const Secret& key, const BYTE* sealed, BYTE* plain, std::size_t size) {
    const CipherContext context(EVP_CIPHER_CTX_new());
    // The control call takes a non-const pointer but only reads the tag.
    auto* const tag = const_cast<BYTE*>(sealed + kNonceSize);
    int done = 0;
    const bool genuine =
        EVP_DecryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.data(), sealed) &&
        EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize, tag) &&
        EVP_DecryptUpdate(context.get(), plain, &done, sealed + kSealSize, static_cast<int>(size)) &&
        EVP_DecryptFinal_ex(context.get(), plain + done, &done) > 0;
    // Decryption writes to `plain` before the final step checks the tag, so unverified bytes are
    // already there when the check fails.
    if (!genuine) OPENSSL_cleanse(plain, size);
    return genuine;
}

}  // namespace

// --- Keys ---------------------------------------------------------------------------------------------

namespace {

constexpr DWORD kSmallestRsa = 384;
constexpr DWORD kLargestRsa = 16384;
// 8 + 12 = 20 bytes, after which the modulus starts.
constexpr std::size_t kRsaNumbers = sizeof(BLOBHEADER) + sizeof(RSAPUBKEY);
constexpr std::size_t kPlainKey = sizeof(BLOBHEADER) + sizeof(DWORD);  // header and key length
// 12 + 28 = 40 bytes in front of the sealed inner blob.
constexpr std::size_t kOpaqueKey = kPlainKey + kSealSize;
// Import and export both derive the sealing key from sizeof, which includes the terminator.
// Changing this text or its length makes existing opaque blobs unreadable.
constexpr char kOpaquePurpose[] = "opaque key";

// Lets OpenSSL access the numbers of an RSA blob in place, which works because both use little-endian order.
std::vector<OSSL_PARAM> RsaNumbers(BYTE* blob, DWORD bits, bool isPrivate) {
    // Serves both directions: ImportRsa lets OpenSSL read the numbers from the blob, and WriteBlob
    // lets it fill them in. The blob must outlive the result, which only points into it.
    static_assert(std::endian::native == std::endian::little);
    std::vector<OSSL_PARAM> numbers;
    // The public exponent is the last field of RSAPUBKEY, so the first number starts at offset 20
    // - 4 = 16.
    BYTE* at = blob + kRsaNumbers - sizeof(RSAPUBKEY::pubexp);
    const auto add = [&](const char* name, std::size_t size) {
        numbers.push_back(OSSL_PARAM_construct_BN(name, at, size));
        at += size;
    };
    add(OSSL_PKEY_PARAM_RSA_E, sizeof(RSAPUBKEY::pubexp));
    // Each call advances `at`, so the order of calls is the order of fields in the blob. For 1024
    // bits the modulus takes 128 bytes, the next five numbers 64 each, and the private exponent
    // 128.
    add(OSSL_PKEY_PARAM_RSA_N, bits / 8);
    if (isPrivate) {
        for (const char* name :
             {OSSL_PKEY_PARAM_RSA_FACTOR1, OSSL_PKEY_PARAM_RSA_FACTOR2, OSSL_PKEY_PARAM_RSA_EXPONENT1,
              OSSL_PKEY_PARAM_RSA_EXPONENT2, OSSL_PKEY_PARAM_RSA_COEFFICIENT1})
            add(name, bits / 16);
        add(OSSL_PKEY_PARAM_RSA_D, bits / 8);
    }
    numbers.push_back(OSSL_PARAM_construct_end());
    return numbers;
}

std::size_t RsaBlobSize(DWORD bits, bool isPrivate) {
    // For 1024 bits a public blob has 20 + 128 = 148 bytes, and a private one 148 + 320 + 128 =
    // 596.
    return kRsaNumbers + bits / 8 + (isPrivate ? 5 * (bits / 16) + bits / 8 : 0);
}

DWORD ImportRsa(const BYTE* blob, std::size_t size, Key& key) {
    RSAPUBKEY head;
    if (size < kRsaNumbers) return NTE_BAD_DATA;
    std::memcpy(&head, blob + sizeof(BLOBHEADER), sizeof(head));
    const bool isPrivate = blob[0] == PRIVATEKEYBLOB;
    // The exact size match guarantees that every number lies inside the blob before OpenSSL gets
    // pointers into it. Lengths must be multiples of 16 because the half-length numbers take bits
    // / 16 whole bytes.
    if (head.magic != (isPrivate ? kRsaPrivateMagic : kRsaPublicMagic) || head.bitlen < kSmallestRsa ||
        head.bitlen > kLargestRsa || head.bitlen % 16 != 0 || size != RsaBlobSize(head.bitlen, isPrivate))
        return NTE_BAD_DATA;

    // The parameter type holds non-const pointers, but building a key only reads through them.
    auto numbers = RsaNumbers(const_cast<BYTE*>(blob), head.bitlen, isPrivate);
    const KeyContext maker(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr));
    EVP_PKEY* pair = nullptr;
    if (EVP_PKEY_fromdata_init(maker.get()) <= 0 ||
        EVP_PKEY_fromdata(maker.get(), &pair, isPrivate ? EVP_PKEY_KEYPAIR : EVP_PKEY_PUBLIC_KEY,
                          numbers.data()) <= 0)
        return NTE_BAD_DATA;
    // Owned before the checks below, so the pair is freed with `key` if they fail.
    key.pair = Own(pair);

    const KeyContext checker(EVP_PKEY_CTX_new(pair, nullptr));
    // Building a key from numbers doesn't prove that they belong together, so they are checked
    // here. The pairwise check needs the private part and is skipped for public keys.
    const bool sound = EVP_PKEY_public_check(checker.get()) > 0 &&
                       (!isPrivate || EVP_PKEY_pairwise_check(checker.get()) > 0);
    // A modulus with leading zero bits would be shorter than the header says. Later blob and block
    // sizes come from Bits(), so the two must agree.
    return sound && key.Bits() == head.bitlen ? 0 : NTE_BAD_DATA;
}

DWORD ImportPlain(const BYTE* blob, std::size_t size, DWORD flags, Key& key) {
    DWORD length;
    if (size < kPlainKey) return NTE_BAD_DATA;
    std::memcpy(&length, blob + sizeof(BLOBHEADER), sizeof(length));
    // The size check above keeps this subtraction from wrapping. Bytes after the key are
    // tolerated.
    if (length > size - kPlainKey) return NTE_BAD_DATA;
    // An HMAC key of any length arrives labelled as RC2 together with this flag. Without the flag,
    // only AES-256 keys of exactly 32 bytes are accepted.
    const bool forHmac = key.algorithm == CALG_RC2 && (flags & CRYPT_IPSEC_HMAC_KEY);
    if (!forHmac && key.algorithm != CALG_AES_256) return NTE_BAD_ALGID;
    if (!forHmac && length != kAesKeySize) return NTE_BAD_DATA;
    key.secret = Secret(blob + kPlainKey, length);
    return 0;
}

DWORD Import(const BYTE* blob, std::size_t size, DWORD flags, Key& key) {
    BLOBHEADER head;
    if (size < sizeof(head)) return NTE_BAD_DATA;
    std::memcpy(&head, blob, sizeof(head));
    // For an opaque blob this is provisional: the nested call overwrites it with the algorithm
    // from the inner header.
    key.algorithm = head.aiKeyAlg;
    switch (head.bType) {
        case PUBLICKEYBLOB:
            key.exportable = false;  // a public key has no private part
            [[fallthrough]];
        case PRIVATEKEYBLOB:
            return key.IsRsa() ? ImportRsa(blob, size, key) : NTE_BAD_ALGID;
        case PLAINTEXTKEYBLOB:
            return ImportPlain(blob, size, flags, key);
        case OPAQUEKEYBLOB: {
            // Keeps the subtraction in the next line from wrapping.
            if (size < kOpaqueKey) return NTE_BAD_DATA;
            Secret plain(size - kOpaqueKey);
            const Secret seal = DeriveKey(*MachineSecret(), kOpaquePurpose, sizeof(kOpaquePurpose));
            if (!Unseal(seal, blob + kPlainKey, plain.data(), plain.size())) return NTE_BAD_DATA;
            // The unsealed bytes are a complete blob with its own header. Each level is at least
            // 40 bytes shorter than the one around it, so the recursion ends.
            return Import(plain.data(), plain.size(), flags, key);
        }
        default:
            return NTE_BAD_TYPE;
    }
}

// The type of the plain blob inside an opaque one.
BYTE OpenType(const Key& key) {
    return key.IsRsa() ? PRIVATEKEYBLOB : PLAINTEXTKEYBLOB;
}

std::size_t BlobSize(const Key& key, BYTE type) {
    // For an AES-256 key the inner blob has 12 + 32 = 44 bytes, so the opaque one has 40 + 44 =
    // 84.
    if (type == OPAQUEKEYBLOB) return kOpaqueKey + BlobSize(key, OpenType(key));
    return key.IsRsa() ? RsaBlobSize(key.Bits(), type == PRIVATEKEYBLOB) : kPlainKey + key.secret.size();
}

// `blob` must have room for BlobSize(key, type) bytes; nothing is checked here.
bool WriteBlob(const Key& key, BYTE type, BYTE* blob) {
    const BLOBHEADER head{type, 2, 0, key.algorithm};
    std::memcpy(blob, &head, sizeof(head));
    BYTE* const body = blob + sizeof(head);
    if (type == OPAQUEKEYBLOB) {
        const auto length = static_cast<DWORD>(BlobSize(key, OpenType(key)));
        std::memcpy(body, &length, sizeof(length));
        const Secret seal = DeriveKey(*MachineSecret(), kOpaquePurpose, sizeof(kOpaquePurpose));
        // The inner blob is written in plain form first, at the offset where Seal expects its
        // input, and is then encrypted in place. Swapping the two steps would leave the key
        // readable.
        return WriteBlob(key, OpenType(key), blob + kOpaqueKey) && Seal(seal, blob + kPlainKey, length);
    }
    if (!key.IsRsa()) {
        const auto length = static_cast<DWORD>(key.secret.size());
        std::memcpy(body, &length, sizeof(length));
        std::memcpy(body + sizeof(length), key.secret.data(), length);
        return true;
    }
    const bool isPrivate = type == PRIVATEKEYBLOB;
    // The exponent is left at zero because the call below fills it in along with the other
    // numbers.
    const RSAPUBKEY rsa{isPrivate ? kRsaPrivateMagic : kRsaPublicMagic, key.Bits(), 0};
    std::memcpy(body, &rsa, sizeof(rsa));
    return EVP_PKEY_get_params(key.pair.get(), RsaNumbers(blob, rsa.bitlen, isPrivate).data());
}

}  // namespace

BOOL CryptGenKey(HCRYPTPROV provider, ALG_ID algorithm, DWORD flags, HCRYPTKEY* key) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Find<Provider>(provider)) return Fail(ERROR_INVALID_HANDLE);
    if (algorithm != CALG_RSA_KEYX) return Fail(NTE_BAD_ALGID);
    constexpr DWORD kDefaultBits = 1024;
    // The upper 16 bits of the flags hold the key length: 0x08000001 asks for 2048 bits and an
    // exportable key. Zero there selects the default.
    const DWORD bits = flags >> 16 ? flags >> 16 : kDefaultBits;
    if (bits < kSmallestRsa || bits > kLargestRsa || bits % 16 != 0) return Fail(NTE_BAD_LEN);
    auto made = std::make_shared<Key>();
    made->algorithm = algorithm;
    made->exportable = flags & CRYPT_EXPORTABLE;
    made->pair = Own(EVP_RSA_gen(std::size_t{bits}));
    return made->pair ? HandOut(std::move(made), __func__, key) : Fail(NTE_FAIL);
}

BOOL CryptDeriveKey(HCRYPTPROV provider, ALG_ID algorithm, HCRYPTHASH hash, DWORD flags, HCRYPTKEY* key) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto source = Find<Hash>(hash);
    if (!Find<Provider>(provider) || !source) return Fail(ERROR_INVALID_HANDLE);
    // A SHA-256 value is 32 bytes long and so serves directly as the AES-256 key, with no
    // stretching or cutting.
    if (algorithm != CALG_AES_256 || source->algorithm != CALG_SHA_256) return Fail(NTE_BAD_ALGID);
    auto made = std::make_shared<Key>();
    made->algorithm = algorithm;
    made->exportable = flags & CRYPT_EXPORTABLE;
    // This finishes the hash, so it takes no more data. Deriving again from the same hash gives
    // the same key.
    made->secret = source->Finish();
    return HandOut(std::move(made), __func__, key);
}

BOOL CryptImportKey(HCRYPTPROV provider, const BYTE* blob, DWORD size, HCRYPTKEY wrappingKey, DWORD flags,
                    HCRYPTKEY* key) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Find<Provider>(provider)) return Fail(ERROR_INVALID_HANDLE);
    if (wrappingKey != HCRYPTKEY{}) return Fail(ERROR_NOT_SUPPORTED);
    auto made = std::make_shared<Key>();
    // Must come before Import, which clears it again for a public key.
    made->exportable = flags & CRYPT_EXPORTABLE;
    // A failed import may leave the key half filled. It has no handle yet and is simply discarded.
    if (const DWORD error = Import(blob, size, flags, *made)) return Fail(error);
    return HandOut(std::move(made), __func__, key);
}

BOOL CryptExportKey(HCRYPTKEY handle, HCRYPTKEY wrappingKey, DWORD type, DWORD, BYTE* blob, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto key = Find<Key>(handle);
    if (!key) return Fail(ERROR_INVALID_HANDLE);
    if (wrappingKey != HCRYPTKEY{}) return Fail(ERROR_NOT_SUPPORTED);
    const bool isPublic = type == PUBLICKEYBLOB && key->IsRsa();
    // Besides a public blob of an RSA key, a key can be exported as an opaque blob or in its own
    // plain form. Asking for a plaintext blob of an RSA key is an error.
    if (!isPublic && type != OPAQUEKEYBLOB && type != OpenType(*key)) return Fail(NTE_BAD_TYPE);
    if (!isPublic && !key->exportable) return Fail(NTE_BAD_KEY_STATE);

    const std::size_t needed = BlobSize(*key, static_cast<BYTE>(type));
    // The needed size is stored before the room is tested, so a caller learns it from a size query
    // and from ERROR_MORE_DATA alike. A 1024-bit private key with 100 bytes of room fails and
    // reports 596.
    const DWORD room = std::exchange(*size, static_cast<DWORD>(needed));
    if (!blob) return TRUE;
    if (room < needed) return Fail(ERROR_MORE_DATA);
    return WriteBlob(*key, static_cast<BYTE>(type), blob) ? TRUE : Fail(NTE_FAIL);
}

BOOL CryptGetKeyParam(HCRYPTKEY handle, DWORD parameter, BYTE* data, DWORD* size, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto key = Find<Key>(handle);
    if (!key) return Fail(ERROR_INVALID_HANDLE);
    switch (parameter) {
        case KP_ALGID:
            return Answer(key->algorithm, data, size);
        case KP_KEYLEN:
            return Answer(key->Bits(), data, size);
        case KP_BLOCKLEN:
            // Both answers are in bits: 16 * 8 = 128 for AES, and the modulus length for RSA.
            return Answer(key->IsRsa() ? key->Bits() : DWORD{8 * kAesBlockSize}, data, size);
        case KP_MODE:
            return Answer(key->IsRsa() ? 0 : key->mode, data, size);
        case KP_IV:
            // RSA keys have no IV and fall through to the error.
            if (!key->IsRsa()) return AnswerData(key->iv.data(), key->iv.size(), data, size);
            [[fallthrough]];
        default:
            return Fail(NTE_BAD_TYPE);
    }
}

BOOL CryptSetKeyParam(HCRYPTKEY handle, DWORD parameter, const BYTE* data, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto key = Find<Key>(handle);
    if (!key) return Fail(ERROR_INVALID_HANDLE);
    if (key->IsRsa() || (parameter != KP_IV && parameter != KP_MODE)) return Fail(NTE_BAD_TYPE);
    if (parameter == KP_IV) {
        // Reads a full 16 bytes, so the caller's buffer must be at least that long.
        std::copy_n(data, key->iv.size(), key->iv.begin());
        return TRUE;
    }
    DWORD mode;
    std::memcpy(&mode, data, sizeof(mode));
    // RunAes treats any mode other than ECB as CBC, so other modes must be stopped here.
    if (mode != CRYPT_MODE_CBC && mode != CRYPT_MODE_ECB) return Fail(NTE_BAD_DATA);
    key->mode = mode;
    return TRUE;
}

BOOL CryptDuplicateKey(HCRYPTKEY key, DWORD*, DWORD, HCRYPTKEY* copy) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto source = Find<Key>(key);
    // The copy has its own IV and mode, so changing them through one handle doesn't affect the
    // other.
    return source ? HandOut(std::make_shared<Key>(*source), __func__, copy) : Fail(ERROR_INVALID_HANDLE);
}

BOOL CryptDestroyKey(HCRYPTKEY key) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<Key>(key);
}

// --- Encryption ---------------------------------------------------------------------------------------

namespace {

// Processes one PKCS #1 block. Callers expect an error for wrong padding, not random text.
bool RunRsa(const Key& key, bool encrypt, DWORD flags, const BYTE* in, std::size_t size, Secret& out) {
    // `options` points to this variable, so it must stay alive until the parameters are set.
    unsigned hideErrors = 0;
    const OSSL_PARAM options[] = {OSSL_PARAM_construct_uint("implicit-rejection", &hideErrors),
                                  OSSL_PARAM_construct_end()};
    const KeyContext context(EVP_PKEY_CTX_new(key.pair.get(), nullptr));
    const int padding = flags & CRYPT_OAEP ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING;
    // Goes in as the room in `out` and comes back as the length actually produced. The caller
    // sizes `out` to a full block, and the resize below trims it, which matters for decrypted
    // text.
    std::size_t length = out.size();
    const bool done =
        (encrypt ? EVP_PKEY_encrypt_init : EVP_PKEY_decrypt_init)(context.get()) > 0 &&
        EVP_PKEY_CTX_set_rsa_padding(context.get(), padding) > 0 &&
        EVP_PKEY_CTX_set_params(context.get(), options) > 0 &&
        (encrypt ? EVP_PKEY_encrypt : EVP_PKEY_decrypt)(context.get(), out.data(), &length, in, size) > 0;
    if (done) out.bytes.resize(length);
    return done;
}

// Works in place and returns the new size.
std::optional<DWORD> RunAes(const Key& key, bool encrypt, BYTE* data, DWORD size) {
    const CipherContext context(EVP_CIPHER_CTX_new());
    const EVP_CIPHER* cipher = key.mode == CRYPT_MODE_ECB ? EVP_aes_256_ecb() : EVP_aes_256_cbc();
    // When 20 bytes are encrypted, the update step writes 16 and the final step 16 more, giving
    // 32. Decrypting those 32 gives 16 and then 4. When encrypting, `data` therefore needs room
    // for the padding beyond `size`.
    int begun = 0, ended = 0;
    const bool done =
        EVP_CipherInit_ex(context.get(), cipher, nullptr, key.secret.data(), key.iv.data(), encrypt) &&
        EVP_CipherUpdate(context.get(), data, &begun, data, static_cast<int>(size)) &&
        EVP_CipherFinal_ex(context.get(), data + begun, &ended);
    // Decryption fails on a partial block or wrong padding. By then the buffer may already be
    // partly overwritten.
    return done ? std::optional(static_cast<DWORD>(begun + ended)) : std::nullopt;
}

BOOL EncryptRsa(const Key& key, DWORD flags, BYTE* data, DWORD* size, DWORD room) {
    // PKCS #1 padding takes at least 11 bytes, and OAEP with SHA-1 takes 2 * 20 + 2 = 42. A
    // 1024-bit key has a block of 128 bytes and so accepts at most 117 or 86 bytes.
    const DWORD block = key.Bits() / 8, overhead = flags & CRYPT_OAEP ? 42 : 11;
    if (block < overhead || *size > block - overhead) return Fail(NTE_BAD_LEN);
    Secret cipher(block);
    // A size query or a buffer that is too small skips the encryption, and only the block size
    // matters to the answer below.
    if (data && room >= block) {
        if (!RunRsa(key, true, flags, data, *size, cipher)) return Fail(NTE_FAIL);
        // CryptoAPI stores RSA ciphertext in little-endian order, while OpenSSL produces
        // big-endian. CryptDecrypt reverses it back.
        std::ranges::reverse(cipher.bytes);
    }
    *size = room;
    // `*size` came in as the input length. It now holds the buffer's room, which is what this call
    // compares against.
    return AnswerData(cipher.data(), block, data, size);
}

}  // namespace

BOOL CryptEncrypt(HCRYPTKEY handle, HCRYPTHASH, BOOL final, DWORD flags, BYTE* data, DWORD* size,
                  DWORD room) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto key = Find<Key>(handle);
    if (!key) return Fail(ERROR_INVALID_HANDLE);
    // Data must come in a single call, because no cipher state is kept between calls.
    if (!final) return Fail(ERROR_NOT_SUPPORTED);
    if (key->IsRsa()) return EncryptRsa(*key, flags, data, size, room);
    if (key->algorithm != CALG_AES_256) return Fail(NTE_BAD_ALGID);

    if (*size > kLargestInput) return Fail(NTE_BAD_LEN);
    // Padding always adds 1 to 16 bytes: 20 becomes 32, 16 also becomes 32, and 0 becomes 16. The
    // caller gets this size even if the call then fails for lack of room.
    const DWORD given = std::exchange(*size, *size - *size % kAesBlockSize + DWORD{kAesBlockSize});
    if (!data) return TRUE;
    if (room < *size) return Fail(ERROR_MORE_DATA);
    return RunAes(*key, true, data, given) ? TRUE : Fail(NTE_FAIL);
}

BOOL CryptDecrypt(HCRYPTKEY handle, HCRYPTHASH, BOOL final, DWORD flags, BYTE* data, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto key = Find<Key>(handle);
    if (!key) return Fail(ERROR_INVALID_HANDLE);
    if (!final) return Fail(ERROR_NOT_SUPPORTED);
    if (key->IsRsa()) {
        // Reversing a copy leaves the caller's buffer untouched if decryption fails.
        std::vector<BYTE> cipher(data, data + *size);
        std::ranges::reverse(cipher);
        // The block size is an upper bound for the plain text; RunRsa trims it to the real length.
        Secret plain(key->Bits() / 8);
        if (!RunRsa(*key, false, flags, cipher.data(), cipher.size(), plain)) return Fail(NTE_BAD_DATA);
        return AnswerData(plain.data(), plain.size(), data, size);
    }
    if (key->algorithm != CALG_AES_256) return Fail(NTE_BAD_ALGID);
    if (*size > kLargestInput) return Fail(NTE_BAD_LEN);
    const auto length = RunAes(*key, false, data, *size);
    if (!length) return Fail(NTE_BAD_DATA);
    *size = *length;
    return TRUE;
}

// --- Protected data -----------------------------------------------------------------------------------

namespace {

// Protected data: these four bytes, the length of the owner's SID, the SID, and the sealed data. Data for the
// whole machine has no owner.
constexpr std::array<BYTE, 4> kProtected{'W', 'P', 'D', '1'};

// Returns the error if the machine needs a new secret and can't store it.
DWORD MakeProtectionKey(std::string_view owner, const DATA_BLOB* entropy, Secret& key) {
    // The first use of the machine secret may write to the store, so the derivation runs where a
    // disk error can be turned into a return value.
    return DiskError([&] {
        const Secret ofOwner = DeriveKey(*MachineSecret(), owner.data(), owner.size());
        // The key depends on the machine, then the owner, then the entropy. Changing the owner in
        // a blob therefore selects another key and makes unsealing fail. Missing entropy counts as
        // empty entropy.
        key = DeriveKey(ofOwner, entropy ? entropy->pbData : nullptr, entropy ? entropy->cbData : 0);
    });
}

// Ownership of `data`, which comes from std::malloc, passes to the caller.
BOOL HandOut(BYTE* data, std::size_t size, DATA_BLOB* out) {
    *out = {static_cast<DWORD>(size), data};
    return TRUE;
}

}  // namespace

BOOL CryptProtectData(const DATA_BLOB* data, const WCHAR*, const DATA_BLOB* entropy, void*, void*,
                      DWORD flags, DATA_BLOB* out) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (data->cbData > kLargestInput) return Fail(ERROR_INVALID_PARAMETER);
    const std::string owner =
        flags & CRYPTPROTECT_LOCAL_MACHINE ? std::string() : CurrentThread().EffectiveToken().user;
    Secret key;
    if (const DWORD error = MakeProtectionKey(owner, entropy, key)) return Fail(error);
    // With an owner of 44 characters the head has 4 + 1 + 44 = 49 bytes, and 100 bytes of data
    // give a blob of 49 + 28 + 100 = 177.
    const std::size_t head = kProtected.size() + 1 + owner.size();
    const std::size_t size = head + kSealSize + data->cbData;
    auto* const blob = static_cast<BYTE*>(std::malloc(size));
    if (!blob) return Fail(ERROR_NOT_ENOUGH_MEMORY);

    std::ranges::copy(kProtected, blob);
    // The length takes a single byte, so this format holds owners of up to 255 characters.
    blob[kProtected.size()] = static_cast<BYTE>(owner.size());
    std::ranges::copy(owner, blob + kProtected.size() + 1);
    // Leaves a gap for the nonce and tag, because Seal encrypts the data where it lies.
    std::copy_n(data->pbData, data->cbData, blob + head + kSealSize);
    if (Seal(key, blob + head, data->cbData)) return HandOut(blob, size, out);
    // A failed seal may leave plain data in the blob, so it is wiped before it is freed.
    OPENSSL_cleanse(blob, size);
    std::free(blob);
    return Fail(NTE_FAIL);
}

BOOL CryptUnprotectData(const DATA_BLOB* data, WCHAR** description, const DATA_BLOB* entropy, void*, void*,
                        DWORD, DATA_BLOB* out) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // CryptProtectData doesn't store its description, so there is none to return.
    if (description) *description = nullptr;
    const BYTE* const blob = data->pbData;
    const std::size_t fixed = kProtected.size() + 1;
    if (data->cbData < fixed || !std::equal(kProtected.begin(), kProtected.end(), blob))
        return Fail(ERROR_INVALID_DATA);
    // The stored length is cut to the end of the blob, so a truncated blob is not read past its
    // end. The size check below then rejects it.
    const std::string owner(blob + fixed,
                            blob + std::min<std::size_t>(data->cbData, fixed + blob[fixed - 1]));
    // Unlike in CryptProtectData, `head` includes the nonce and tag here: an owner of 44
    // characters gives 5 + 44 + 28 = 77.
    const std::size_t head = fixed + blob[fixed - 1] + kSealSize;
    if (data->cbData < head || data->cbData > kLargestInput) return Fail(ERROR_INVALID_DATA);

    Secret key;
    if (const DWORD error = MakeProtectionKey(owner, entropy, key)) return Fail(error);
    const std::size_t size = data->cbData - head;
    // The extra byte avoids malloc(0), which may return null and would make empty data look like a
    // lack of memory.
    auto* const plain = static_cast<BYTE*>(std::malloc(size + 1));
    if (!plain) return Fail(ERROR_NOT_ENOUGH_MEMORY);
    DWORD error = 0;
    if (!Unseal(key, blob + head - kSealSize, plain, size)) {
        error = ERROR_INVALID_DATA;
    } else if (!owner.empty() && owner != CurrentThread().EffectiveToken().user) {
        error = NTE_BAD_KEY_STATE;
    }
    if (!error) return HandOut(plain, size, out);
    // For a wrong user the data has already been decrypted, so it must be wiped here too.
    OPENSSL_cleanse(plain, size);
    std::free(plain);
    return Fail(error);
}

BOOL CryptStringToBinaryW(const WCHAR* text, DWORD textSize, DWORD flags, BYTE* binary, DWORD* size,
                          DWORD* skipped, DWORD* flagsFound) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (flags != CRYPT_STRING_HEX) return Fail(ERROR_NOT_SUPPORTED);
    std::vector<BYTE> bytes;
    bool half = false;
    // A zero length means that the text ends at its terminator.
    for (const WCHAR unit : textSize ? std::u16string_view(text, textSize) : View(text)) {
        if (unit == u' ' || unit == u'\t' || unit == u'\r' || unit == u'\n') continue;
        // The range check comes before the cast, which would otherwise cut U+0141 down to 0x41 and
        // accept it as the digit A.
        const int digit = unit < 0x80 ? OPENSSL_hexchar2int(static_cast<unsigned char>(unit)) : -1;
        if (digit < 0) return Fail(ERROR_INVALID_DATA);
        if (!half) bytes.push_back(0);
        // For "4A", the first digit gives 0x04 in a new byte and the second shifts it to 0x4A.
        // Blanks don't reset `half`, so "4 A" gives the same byte.
        bytes.back() = static_cast<BYTE>(bytes.back() << 4 | digit);
        half = !half;
    }
    // An odd number of digits leaves the last byte incomplete.
    if (half) return Fail(ERROR_INVALID_DATA);
    if (skipped) *skipped = 0;
    if (flagsFound) *flagsFound = flags;
    return AnswerData(bytes.data(), bytes.size(), binary, size);
}

}  // namespace winapi
