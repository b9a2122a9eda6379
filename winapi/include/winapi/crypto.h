// Keys, hashes, random bytes and protected data.
#pragma once

#include "winapi/types.h"

namespace winapi {

enum class HCRYPTPROV : std::uintptr_t {};
enum class HCRYPTKEY : std::uintptr_t {};
enum class HCRYPTHASH : std::uintptr_t {};
using ALG_ID = DWORD;

inline constexpr ALG_ID CALG_RC2 = 0x6602;  // only for HMAC keys
inline constexpr ALG_ID CALG_AES_256 = 0x6610;
inline constexpr ALG_ID CALG_MD5 = 0x8003;
inline constexpr ALG_ID CALG_SHA1 = 0x8004;
inline constexpr ALG_ID CALG_HMAC = 0x8009;
inline constexpr ALG_ID CALG_SHA_256 = 0x800C;
inline constexpr ALG_ID CALG_RSA_KEYX = 0xA400;

inline constexpr DWORD NTE_BAD_LEN = 0x80090004;
inline constexpr DWORD NTE_BAD_DATA = 0x80090005;
inline constexpr DWORD NTE_BAD_ALGID = 0x80090008;
inline constexpr DWORD NTE_BAD_TYPE = 0x8009000A;
inline constexpr DWORD NTE_BAD_KEY_STATE = 0x8009000B;
inline constexpr DWORD NTE_BAD_HASH_STATE = 0x8009000C;
inline constexpr DWORD NTE_PROV_TYPE_NOT_DEF = 0x80090017;
inline constexpr DWORD NTE_KEYSET_NOT_DEF = 0x80090019;
inline constexpr DWORD NTE_FAIL = 0x80090020;

// --- Providers ----------------------------------------------------------------------------------------

inline constexpr DWORD PROV_RSA_FULL = 1;
inline constexpr DWORD PROV_RSA_AES = 24;
inline constexpr DWORD CRYPT_VERIFYCONTEXT = 0xF0000000;
inline constexpr DWORD CRYPT_MACHINE_DEFAULT = 1;

// Without a name, opens the type's default provider. Supports only contexts without stored keys.
BOOL CryptAcquireContextW(HCRYPTPROV* provider, const WCHAR* container, const WCHAR* name, DWORD type,
                          DWORD flags);
BOOL CryptReleaseContext(HCRYPTPROV provider, DWORD flags);
// `size` is in bytes and includes the terminator.
BOOL CryptGetDefaultProviderW(DWORD type, DWORD* reserved, DWORD flags, WCHAR* name, DWORD* size);
BOOL CryptGenRandom(HCRYPTPROV provider, DWORD size, BYTE* buffer);

// --- Hashes -------------------------------------------------------------------------------------------

inline constexpr DWORD HP_ALGID = 1;
inline constexpr DWORD HP_HASHVAL = 2;
inline constexpr DWORD HP_HASHSIZE = 4;
inline constexpr DWORD HP_HMAC_INFO = 5;

struct HMAC_INFO {
    ALG_ID HashAlgid;
    BYTE* pbInnerString;
    DWORD cbInnerString;
    BYTE* pbOuterString;
    DWORD cbOuterString;
};

BOOL CryptCreateHash(HCRYPTPROV provider, ALG_ID algorithm, HCRYPTKEY key, DWORD flags, HCRYPTHASH* hash);
BOOL CryptHashData(HCRYPTHASH hash, const BYTE* data, DWORD size, DWORD flags);
// Reading the value finishes the hash, which then takes no more data.
BOOL CryptGetHashParam(HCRYPTHASH hash, DWORD parameter, BYTE* data, DWORD* size, DWORD flags);
BOOL CryptSetHashParam(HCRYPTHASH hash, DWORD parameter, const BYTE* data, DWORD flags);
BOOL CryptDestroyHash(HCRYPTHASH hash);

// --- Keys ---------------------------------------------------------------------------------------------

inline constexpr DWORD CRYPT_EXPORTABLE = 0x1;
inline constexpr DWORD CRYPT_OAEP = 0x40;
inline constexpr DWORD CRYPT_IPSEC_HMAC_KEY = 0x100;

inline constexpr BYTE PUBLICKEYBLOB = 6;
inline constexpr BYTE PRIVATEKEYBLOB = 7;
inline constexpr BYTE PLAINTEXTKEYBLOB = 8;
inline constexpr BYTE OPAQUEKEYBLOB = 9;  // readable only on this machine

struct BLOBHEADER {
    BYTE bType;
    BYTE bVersion;  // always 2
    WORD reserved;
    ALG_ID aiKeyAlg;
};

// Follows the header in blobs of RSA keys. Then come little-endian numbers: the modulus, and for private keys
// prime1, prime2, exponent1, exponent2, coefficient and the private exponent.
struct RSAPUBKEY {
    DWORD magic;
    DWORD bitlen;
    DWORD pubexp;
};
inline constexpr DWORD kRsaPublicMagic = 0x31415352;   // "RSA1"
inline constexpr DWORD kRsaPrivateMagic = 0x32415352;  // "RSA2"

inline constexpr DWORD KP_IV = 1;
inline constexpr DWORD KP_MODE = 4;
inline constexpr DWORD KP_ALGID = 7;
inline constexpr DWORD KP_BLOCKLEN = 8;  // in bits
inline constexpr DWORD KP_KEYLEN = 9;    // in bits

inline constexpr DWORD CRYPT_MODE_CBC = 1;
inline constexpr DWORD CRYPT_MODE_ECB = 2;

// The upper half of `flags` is the key length in bits.
BOOL CryptGenKey(HCRYPTPROV provider, ALG_ID algorithm, DWORD flags, HCRYPTKEY* key);
BOOL CryptDeriveKey(HCRYPTPROV provider, ALG_ID algorithm, HCRYPTHASH hash, DWORD flags, HCRYPTKEY* key);
BOOL CryptImportKey(HCRYPTPROV provider, const BYTE* blob, DWORD size, HCRYPTKEY wrappingKey, DWORD flags,
                    HCRYPTKEY* key);
BOOL CryptExportKey(HCRYPTKEY key, HCRYPTKEY wrappingKey, DWORD type, DWORD flags, BYTE* blob, DWORD* size);
BOOL CryptGetKeyParam(HCRYPTKEY key, DWORD parameter, BYTE* data, DWORD* size, DWORD flags);
BOOL CryptSetKeyParam(HCRYPTKEY key, DWORD parameter, const BYTE* data, DWORD flags);
BOOL CryptDuplicateKey(HCRYPTKEY key, DWORD* reserved, DWORD flags, HCRYPTKEY* copy);
BOOL CryptDestroyKey(HCRYPTKEY key);

// Both work in place, on the whole text at once (`final`). RSA cipher text is little-endian.
BOOL CryptEncrypt(HCRYPTKEY key, HCRYPTHASH hash, BOOL final, DWORD flags, BYTE* data, DWORD* size,
                  DWORD bufferSize);
BOOL CryptDecrypt(HCRYPTKEY key, HCRYPTHASH hash, BOOL final, DWORD flags, BYTE* data, DWORD* size);

// --- Protected data -----------------------------------------------------------------------------------

struct DATA_BLOB {
    DWORD cbData;
    BYTE* pbData;
};

inline constexpr DWORD CRYPTPROTECT_UI_FORBIDDEN = 0x1;
inline constexpr DWORD CRYPTPROTECT_LOCAL_MACHINE = 0x4;  // readable by all users of the machine

// Callers free the output with LocalFree. Descriptions aren't stored.
BOOL CryptProtectData(const DATA_BLOB* data, const WCHAR* description, const DATA_BLOB* entropy,
                      void* reserved, void* prompt, DWORD flags, DATA_BLOB* out);
BOOL CryptUnprotectData(const DATA_BLOB* data, WCHAR** description, const DATA_BLOB* entropy, void* reserved,
                        void* prompt, DWORD flags, DATA_BLOB* out);

inline constexpr DWORD CRYPT_STRING_HEX = 4;

// If `textSize` is 0, the text ends at its terminator. Skips white space. Without a buffer, only returns the
// size.
BOOL CryptStringToBinaryW(const WCHAR* text, DWORD textSize, DWORD flags, BYTE* binary, DWORD* size,
                          DWORD* skipped, DWORD* flagsFound);

}  // namespace winapi
