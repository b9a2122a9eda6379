/*
 * Checks hashing, encryption, key import and export, provider lookup and protected data of an
 * emulated machine through the Windows cryptography calls. Known hashes and cipher texts serve as
 * references, since a mistake made alike in encryption and decryption would cancel out in a round
 * trip. The CryptoTest helpers wrap the calls in byte vectors and turn a failure into an empty
 * vector or a null key, leaving the reason in GetLastError. The protected data tests use no
 * fixture and create their own machines, because some need several in turn.
 */
#include "winapi/crypto.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "kernel.h"
#include "winapi/base.h"
#include "winapi/machine/registry.h"

namespace winapi {
namespace {

using Bytes = std::vector<BYTE>;

// Calls the conversion twice, first for the size and then for the bytes. Spaces in the text are
// skipped, so the tests can group digits by field or block.
Bytes FromHex(std::string_view text) {
    const std::u16string wide = ToUtf16(text);
    DWORD size = 0;
    CryptStringToBinaryW(wide.c_str(), 0, CRYPT_STRING_HEX, nullptr, &size, nullptr, nullptr);
    Bytes bytes(size);
    CryptStringToBinaryW(wide.c_str(), 0, CRYPT_STRING_HEX, bytes.data(), &size, nullptr, nullptr);
    return bytes;
}

Bytes Text(std::string_view text) {
    return {text.begin(), text.end()};
}

// Owns one provider and the keys imported through it. The destructor destroys the keys before it
// releases their provider, and then expects no open handle, so a test that leaks one fails there.
struct CryptoTest : testing::Test {
    CryptoTest() { CryptAcquireContextW(&provider, nullptr, nullptr, PROV_RSA_AES, CRYPT_VERIFYCONTEXT); }
    ~CryptoTest() override {
        for (const HCRYPTKEY key : keys) CryptDestroyKey(key);
        CryptReleaseContext(provider, 0);
        EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
    }

    // Remembers only keys that were really imported, so tests can nest calls such as
    // Export(Import(blob), type) without destroying anything. A failed import gives a null key.
    HCRYPTKEY Import(const Bytes& blob, DWORD flags = 0) {
        HCRYPTKEY key{};
        if (CryptImportKey(provider, blob.data(), static_cast<DWORD>(blob.size()), {}, flags, &key))
            keys.push_back(key);
        return key;
    }
    // Asks for the size first. A key that may not be exported already fails there and gives an
    // empty result.
    Bytes Export(HCRYPTKEY key, DWORD type) {
        DWORD size = 0;
        if (!CryptExportKey(key, {}, type, 0, nullptr, &size)) return {};
        Bytes blob(size);
        return CryptExportKey(key, {}, type, 0, blob.data(), &size) ? blob : Bytes();
    }
    // In the first call room goes in as the length of the plain text and comes back as that of the
    // cipher text, for example 32 and 48 for AES with padding. The buffer must grow to room before
    // the second call, which encrypts in place, while size still tells how much of it is plain
    // text.
    Bytes Encrypt(HCRYPTKEY key, Bytes data, DWORD flags = 0) {
        DWORD size = static_cast<DWORD>(data.size()), room = size;
        if (!CryptEncrypt(key, {}, TRUE, flags, nullptr, &room, 0)) return {};
        data.resize(room);
        if (!CryptEncrypt(key, {}, TRUE, flags, data.data(), &size, room)) return {};
        data.resize(size);
        return data;
    }
    // Works in place, then cuts off the padding by the returned size. An empty result can also
    // mean an empty text, so tests that expect a failure look at GetLastError as well.
    Bytes Decrypt(HCRYPTKEY key, Bytes data, DWORD flags = 0) {
        DWORD size = static_cast<DWORD>(data.size());
        if (!CryptDecrypt(key, {}, TRUE, flags, data.data(), &size)) return {};
        data.resize(size);
        return data;
    }

    Machine machine;
    HCRYPTPROV provider{};
    std::vector<HCRYPTKEY> keys;
};

// An RSA key, and kMessage encrypted with it by another library.
constexpr std::string_view kRsaKey =
    "0702000000a400005253413200020000010001005b0ac04fd5e8c95d9c0853ef82ff6af1ed7146798b5ff6d5cd98a136"
    "e315b5601946b240883fecd083031ef68bd47b3f2b51a6923041de87d0bad956bee6f2d26d1fff0c8979d986177cbd4f"
    "0da79fdb267f6b9e108c483c93d3910c4bc782ece70b55f030d83277537ef35bb67c67ad780e3d28a17ba0a6b20e552c"
    "abe354e4692aa2e422d85e78308a5dc630e5cda6539f1699b11295f4f2c468e7b46d5307951251778c9e99f6a4d8165c"
    "ced8be76c6673e839b97093a3f754c5ff8e3e3d764cdd48bf494903367f448f4bb4bc0c47469a9e6b24af8820c0b26cc"
    "ab83391fe1e747c02d17bcd085259f5d3ca00aca8c930d283d0ec2cd33747739f1fb76a09dae724af9822ca6fc60b11f"
    "141e6c173694cfcd145f4ce080afcc0f52b1f180";
constexpr std::string_view kPkcs1Cipher =
    "4cfb4e1af5977016af0c1679b87e3cb0363629c9f12914b09a6613e7672b1716ecac4aa0903d079ebe29ff4336dbd0b3"
    "cbcf6e38fd33a35b7e87335dfb4bfa8b";
constexpr std::string_view kOaepCipher =
    "339a1b83e875fc6ffa17be966c589a9609d6bf07a9cf65443e33617550f5603d1eb403a62c55ff49ce3171e4ca71409b"
    "ba5f4c02470723691f7608e5d150bd77";
constexpr std::string_view kMessage = "attack at dawn";

TEST_F(CryptoTest, ComputesThePublishedHashes) {
    struct Case {
        ALG_ID algorithm;
        const char* data;
        const char* value;
    };
    const Case cases[] = {
        {CALG_MD5, "abc", "900150983cd24fb0d6963f7d28e17f72"},
        {CALG_SHA1, "abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {CALG_SHA_256, "abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {CALG_HMAC, "what do ya want for nothing?", "750c783e6ab0b503eaa86e310a5db738"},
    };
    // The blob announces a key of 4 bytes, but three zero bytes follow it, and the import has to
    // accept them. They can't affect the result, since HMAC fills short keys up with zeros anyway.
    const HCRYPTKEY key = Import(FromHex("0802000002660000 04000000 4a656665 000000"), CRYPT_IPSEC_HMAC_KEY);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.value);
        HCRYPTHASH hash;
        // The key is passed for the plain hashes too, which must ignore it to reach their
        // published values.
        ASSERT_TRUE(CryptCreateHash(provider, test.algorithm, key, 0, &hash));
        // Chooses the hash inside the HMAC, so it must be set before any data. The other
        // algorithms have to refuse this parameter.
        const HMAC_INFO inner{.HashAlgid = CALG_MD5};
        EXPECT_EQ(CryptSetHashParam(hash, HP_HMAC_INFO, reinterpret_cast<const BYTE*>(&inner), 0),
                  test.algorithm == CALG_HMAC);
        const Bytes data = Text(test.data);
        // Splits the text after its first byte to show that a hash carries its state from one call
        // to the next.
        EXPECT_TRUE(CryptHashData(hash, data.data(), 1, 0));
        EXPECT_TRUE(CryptHashData(hash, data.data() + 1, static_cast<DWORD>(data.size() - 1), 0));

        DWORD size = 0;
        EXPECT_TRUE(CryptGetHashParam(hash, HP_HASHVAL, nullptr, &size, 0));
        // The vector gets the full size, and only then does size drop by one: for MD5, 16 bytes of
        // room are announced as 15. The failing call must restore size to 16 for the call after it
        // to succeed.
        Bytes value(size--);
        EXPECT_FALSE(CryptGetHashParam(hash, HP_HASHVAL, value.data(), &size, 0));
        EXPECT_EQ(GetLastError(), ERROR_MORE_DATA);
        EXPECT_TRUE(CryptGetHashParam(hash, HP_HASHVAL, value.data(), &size, 0));
        EXPECT_EQ(value, FromHex(test.value));
        // Reading the value finished the hash, so it takes no more data.
        EXPECT_FALSE(CryptHashData(hash, data.data(), 1, 0));
        EXPECT_EQ(GetLastError(), NTE_BAD_HASH_STATE);
        CryptDestroyHash(hash);
    }
}

TEST_F(CryptoTest, ComputesThePublishedAesCipherText) {
    const HCRYPTKEY key = Import(FromHex(
        "0802000010660000 20000000 603deb1015ca71be2b73aef0857d7781 1f352c073b6108d72d9810a30914dff4"));
    // Needed before encrypting, because a new key chains its blocks and the first one is mixed
    // with this vector.
    ASSERT_TRUE(CryptSetKeyParam(key, KP_IV, FromHex("000102030405060708090a0b0c0d0e0f").data(), 0));
    const Bytes plain = FromHex("6bc1bee22e409f96e93d7e117393172a ae2d8a571e03ac9c9eb76fac45af8e51");
    // The text fills two blocks of 16 bytes exactly, so the padding takes a whole third block,
    // giving 48 bytes. The published cipher text has no padding, hence the comparison of the first
    // 32 only.
    Bytes cipher = Encrypt(key, plain);
    EXPECT_EQ(cipher.size(), 48);
    EXPECT_EQ(Bytes(cipher.begin(), cipher.begin() + 32),
              FromHex("f58c4c04d6e5f1ba779eabfb5f7bfbd6 9cfc4e967edb808d679f777bc6702c7d"));
    // Uses the same key without setting the vector again, so finishing the encryption must have
    // returned the key to its start.
    EXPECT_EQ(Decrypt(key, cipher), plain);

    // The mode can change on a key already in use. Blocks no longer depend on each other now, and
    // the first one is enough to tell the modes apart.
    const DWORD mode = CRYPT_MODE_ECB;
    ASSERT_TRUE(CryptSetKeyParam(key, KP_MODE, reinterpret_cast<const BYTE*>(&mode), 0));
    cipher = Encrypt(key, plain);
    EXPECT_EQ(Bytes(cipher.begin(), cipher.begin() + 16), FromHex("f3eed1bdb5d2a03c064b5a7e3db181f8"));
    // Leaves 47 bytes, which isn't a multiple of the 16-byte block.
    cipher.pop_back();
    EXPECT_EQ(Decrypt(key, cipher), Bytes());
    EXPECT_EQ(GetLastError(), NTE_BAD_DATA);
}

TEST_F(CryptoTest, DecryptsRsaTextFromAnotherLibrary) {
    const HCRYPTKEY key = Import(FromHex(kRsaKey));
    EXPECT_EQ(Decrypt(key, FromHex(kPkcs1Cipher)), Text(kMessage));
    EXPECT_EQ(Decrypt(key, FromHex(kOaepCipher), CRYPT_OAEP), Text(kMessage));
    // Text with one kind of padding must not be accepted as the other.
    EXPECT_EQ(Decrypt(key, FromHex(kPkcs1Cipher), CRYPT_OAEP), Bytes());
    EXPECT_EQ(GetLastError(), NTE_BAD_DATA);
    EXPECT_EQ(Decrypt(key, FromHex(kOaepCipher)), Bytes());

    // The modulus has 64 bytes and this padding takes at least 11, so 53 bytes are the longest
    // text and 54 are too many. OAEP with SHA-1 takes 2 * 20 + 2 = 42, which leaves 22, so 23
    // bytes fail below.
    EXPECT_EQ(Decrypt(key, Encrypt(key, Bytes(53, 'x'))), Bytes(53, 'x'));
    EXPECT_EQ(Encrypt(key, Bytes(54)), Bytes());
    EXPECT_EQ(GetLastError(), NTE_BAD_LEN);
    EXPECT_EQ(Encrypt(key, Bytes(23), CRYPT_OAEP), Bytes());
}

TEST_F(CryptoTest, ExportsPrivateKeysOnlyIfTheImportAllowedIt) {
    const Bytes blob = FromHex(kRsaKey);
    const HCRYPTKEY closed = Import(blob), open = Import(blob, CRYPT_EXPORTABLE);
    EXPECT_EQ(Export(open, PRIVATEKEYBLOB), blob);
    // 8 bytes of blob header and 12 of RSA header come before the 64-byte modulus.
    EXPECT_EQ(Export(closed, PUBLICKEYBLOB).size(), 20 + 64);
    EXPECT_EQ(Export(Import(Export(closed, PUBLICKEYBLOB)), PUBLICKEYBLOB), Export(open, PUBLICKEYBLOB));

    Bytes opaque = Export(open, OPAQUEKEYBLOB);
    // The modulus starts at byte 20 of the private blob. An empty search result means that its
    // first 20 bytes don't show up in the opaque blob, so that blob isn't just the key in another
    // wrapping.
    EXPECT_EQ(std::ranges::search(opaque, Bytes(blob.begin() + 20, blob.begin() + 40)).size(), 0);
    EXPECT_EQ(Export(Import(opaque, CRYPT_EXPORTABLE), PRIVATEKEYBLOB), blob);
    // A single changed bit must make the import fail rather than yield a different key.
    opaque.back() ^= 1;
    EXPECT_EQ(Import(opaque), HCRYPTKEY{});

    for (const BYTE type : {PRIVATEKEYBLOB, OPAQUEKEYBLOB}) {
        EXPECT_EQ(Export(closed, type), Bytes());
        EXPECT_EQ(GetLastError(), NTE_BAD_KEY_STATE);
    }
}

TEST_F(CryptoTest, RejectsDamagedKeys) {
    const Bytes blob = FromHex(kRsaKey);
    // Flips the given bits of one byte in a copy of the blob. At 13, for example, the key length
    // of 0x0200 bits becomes 0x8200, far more than the blob holds.
    const auto with = [&](std::size_t at, BYTE change) {
        Bytes changed = blob;
        changed[at] ^= change;
        return changed;
    };
    // The damage from "exponent" on leaves the layout intact and changes only numbers, so the
    // import has to check that the parts of the key fit together. The last blob announces 32 key
    // bytes and holds one.
    const std::pair<const char*, Bytes> cases[] = {
        {"empty", {}},
        {"cut", Bytes(blob.begin(), blob.end() - 1)},
        {"header only", Bytes(blob.begin(), blob.begin() + 8)},
        {"type", with(0, 1)},
        {"magic", with(8, 1)},
        {"length", with(13, 0x80)},
        {"exponent", with(16, 2)},
        {"modulus", with(20, 2)},
        {"first prime", with(90, 2)},
        {"first exponent", with(150, 2)},
        {"private exponent", with(260, 2)},
        {"key longer than its blob", FromHex("0802000010660000 20000000 00")},
    };
    for (const auto& [name, damaged] : cases) {
        EXPECT_EQ(Import(damaged), HCRYPTKEY{}) << name;
        EXPECT_EQ(GetLastError(), NTE_BAD_DATA) << name;
    }
}

TEST_F(CryptoTest, FindsProvidersByNameAndType) {
    HCRYPTPROV found;
    EXPECT_FALSE(CryptAcquireContextW(&found, nullptr, u"Other", PROV_RSA_AES, CRYPT_VERIFYCONTEXT));
    EXPECT_EQ(GetLastError(), NTE_KEYSET_NOT_DEF);
    WCHAR name[64];
    DWORD size = sizeof(name);
    EXPECT_TRUE(CryptGetDefaultProviderW(PROV_RSA_FULL, nullptr, CRYPT_MACHINE_DEFAULT, name, &size));
    EXPECT_TRUE(CryptAcquireContextW(&found, nullptr, name, PROV_RSA_FULL, CRYPT_VERIFYCONTEXT));
    EXPECT_TRUE(CryptReleaseContext(found, 0));
    // The first release ended the handle, so a second one must be refused.
    EXPECT_FALSE(CryptReleaseContext(found, 0));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
    // The default provider is looked up in the registry, so it disappears with this key.
    machine.registry().Delete(u"HKLM\\SOFTWARE\\Microsoft\\Cryptography");
    EXPECT_FALSE(CryptGetDefaultProviderW(PROV_RSA_FULL, nullptr, CRYPT_MACHINE_DEFAULT, name, &size));
    EXPECT_EQ(GetLastError(), NTE_PROV_TYPE_NOT_DEF);
}

// --- Protected data -----------------------------------------------------------------------------------

DATA_BLOB Blob(const Bytes& bytes) {
    return {static_cast<DWORD>(bytes.size()), const_cast<BYTE*>(bytes.data())};
}

// Runs either of the two functions, which take the same arguments except for the description: one
// reads a string, the other returns one. Protect and Unprotect therefore pass null pointers of
// different types. The output is allocated by the call, so it is copied and then released with
// LocalFree.
template <class Function, class Description>
Bytes Call(Function function, Description description, const Bytes& data, const Bytes& entropy, DWORD flags) {
    const DATA_BLOB in = Blob(data), extra = Blob(entropy);
    DATA_BLOB out{};
    if (!function(&in, description, &extra, nullptr, nullptr, flags, &out)) return {};
    const Bytes result(out.pbData, out.pbData + out.cbData);
    LocalFree(out.pbData);
    return result;
}
Bytes Protect(const Bytes& data, const Bytes& entropy, DWORD flags = 0) {
    return Call(CryptProtectData, static_cast<const WCHAR*>(nullptr), data, entropy, flags);
}
Bytes Unprotect(const Bytes& data, const Bytes& entropy) {
    return Call(CryptUnprotectData, static_cast<WCHAR**>(nullptr), data, entropy, 0);
}

TEST(ProtectedDataTest, DecryptsOnlyForItsUserWithItsEntropy) {
    Machine machine;
    const Bytes secret = Text(kMessage), entropy = Text("salt");
    const Bytes mine = Protect(secret, entropy);
    const Bytes shared = Protect(secret, entropy, CRYPTPROTECT_LOCAL_MACHINE);
    EXPECT_EQ(Unprotect(mine, entropy), secret);
    EXPECT_EQ(Unprotect(mine, {}), Bytes());
    EXPECT_EQ(GetLastError(), ERROR_INVALID_DATA);
    // Tries a flipped bit in every byte and every shorter prefix, including the empty one at 0, so
    // no part of the blob may go unchecked.
    for (std::size_t at = 0; at < mine.size(); ++at) {
        Bytes changed = mine;
        changed[at] ^= 1;
        EXPECT_EQ(Unprotect(changed, entropy), Bytes()) << at;
        EXPECT_EQ(GetLastError(), ERROR_INVALID_DATA) << at;
        EXPECT_EQ(Unprotect(Bytes(mine.begin(), mine.begin() + at), entropy), Bytes()) << at;
    }

    const auto user = std::make_shared<Token>();
    user->user = "S-1-5-21-1-2-3-1001";
    // From here on the calls of this thread act for the other user. Only the blob made for the
    // whole machine still opens, and the refusal has a different error from that of damaged data.
    CurrentThread().impersonation = user;
    EXPECT_EQ(Unprotect(shared, entropy), secret);
    EXPECT_EQ(Unprotect(mine, entropy), Bytes());
    EXPECT_EQ(GetLastError(), NTE_BAD_KEY_STATE);
    CurrentThread().impersonation = nullptr;
}

TEST(ProtectedDataTest, DecryptsAfterARestartOnlyOnTheSameMachine) {
    // The process number keeps test runs at the same time out of each other's folder.
    const std::filesystem::path root = testing::TempDir() + "vesp-protected-" + std::to_string(getpid());
    const Bytes secret = Text(kMessage);
    Bytes kept;
    {
        Machine machine({.root = root});
        kept = Protect(secret, {});
    }
    {
        // The first machine is gone by now, so whatever opens the blob must have been kept under
        // the shared root.
        Machine machine({.root = root});
        EXPECT_EQ(Unprotect(kept, {}), secret);
    }
    std::filesystem::remove_all(root);
    // Starts without that root, so it has no means to open the blob, even with the same entropy.
    Machine another;
    EXPECT_EQ(Unprotect(kept, {}), Bytes());
}

}  // namespace
}  // namespace winapi
