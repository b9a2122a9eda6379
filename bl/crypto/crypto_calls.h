// Texts that identify failed calls of Windows cryptography in traces. They are fixed, and don't follow the
// code.
#pragma once

namespace huxwend_common::crypto_provider::calls {

// Getters are called for the size first, and then for the data.
struct Getter {
    const char* size;
    const char* data;
};

inline constexpr char kCreateKeyHash[] =
    "CryptCreateHash( static_cast<HCRYPTPROV>(algoProvider), "
    "AlgorithmIdConverter::ConvertLeft(hashAlgId::ToAlgId(hashAlgId::SHA256)), 0, 0, &hHash)";
inline constexpr char kDeriveKey[] =
    "CryptDeriveKey( static_cast<HCRYPTPROV>(algoProvider), "
    "AlgorithmIdConverter::ConvertLeft(symmetricKeyAlgId::ToAlgId(algoType)), "
    "static_cast<HCRYPTHASH>(hHash), flags | 0x00000001, &hKey)";
inline constexpr char kGenKey[] =
    "CryptGenKey( static_cast<HCRYPTPROV>(algoProvider), "
    "AlgorithmIdConverter::ConvertLeft(asymmetricKeyAlgId::ToAlgId(algoType)), flags | 0x00000001 | "
    "GetKeyLengthFlag(algoType), &hKey)";
inline constexpr char kDestroyKey[] = "CryptDestroyKey(static_cast<HCRYPTKEY>(key))";
inline constexpr char kImportKey[] =
    "CryptImportKey( static_cast<HCRYPTPROV>(provider), importedData.data(), "
    "static_cast<DWORD>(importedData.size()), 0, flags, &hKey)";
inline constexpr Getter kExportKey{
    "CryptExportKey( static_cast<HCRYPTKEY>(key), static_cast<HCRYPTKEY>(protectionKey), blobType, flags, 0, "
    "&dataLen)",
    "CryptExportKey( static_cast<HCRYPTKEY>(key), static_cast<HCRYPTKEY>(protectionKey), blobType, flags, "
    "exportedKey.data(), &dataLen)"};
inline constexpr Getter kGetKeyParam{
    "CryptGetKeyParam( static_cast<HCRYPTKEY>(provider), KeyParamConverter::ConvertLeft(paramType), 0, "
    "&paramLen, flags)",
    "CryptGetKeyParam( static_cast<HCRYPTKEY>(provider), KeyParamConverter::ConvertLeft(paramType), "
    "param.data(), &paramLen, flags)"};
inline constexpr char kSetKeyParam[] =
    "CryptSetKeyParam( static_cast<HCRYPTKEY>(key), capiParamType, static_cast<BYTE *>(capiKeyParam.data()), "
    "static_cast<DWORD>(flags))";
inline constexpr char kDuplicateKey[] = "CryptDuplicateKey(handle, 0, 0, &handleCopy)";
inline constexpr char kCreateHash[] =
    "CryptCreateHash( static_cast<HCRYPTPROV>(provider), "
    "AlgorithmIdConverter::ConvertLeft(hashAlgId::ToAlgId(algId)), 0, flags, &hHash)";
inline constexpr char kHashData[] =
    "CryptHashData( static_cast<HCRYPTHASH>(hash), const_cast<uint8_t *>(ptr), static_cast<DWORD>(dataSize), "
    "flags)";
inline constexpr Getter kGetHashParam{
    "CryptGetHashParam( static_cast<HCRYPTHASH>(hash), cngParamType, 0, &paramLen, flags)",
    "CryptGetHashParam( static_cast<HCRYPTHASH>(hash), cngParamType, param.data(), &paramLen, flags)"};
inline constexpr char kDestroyHash[] = "CryptDestroyHash(static_cast<HCRYPTHASH>(hash))";
inline constexpr char kEncryptedSize[] =
    "CryptEncrypt(static_cast<HCRYPTKEY>(key), static_cast<HCRYPTKEY>(hash), 1, flags, 0, &outSize, 0)";
inline constexpr char kEncrypt[] = "res";
inline constexpr char kDecrypt[] =
    "CryptDecrypt(static_cast<HCRYPTKEY>(key), static_cast<HCRYPTKEY>(hash), 1, flags, outData, &outSize)";
inline constexpr char kProtect[] =
    "func(dataChunk.Cref(), enthropyChunks[enthropyIt++ % enthropyChunks.size()].Cref(), *outChunk)";
inline constexpr char kGenRandom[] =
    "CryptGenRandom(static_cast<HCRYPTPROV>(algoProvider), (DWORD)length, data.data())";
inline constexpr char kAcquireContext[] =
    "CryptAcquireContextW( &phProv, 0, product_platform::windows::CryptGetRsaAesProviderName(), "
    "product_platform::windows::CryptGetCryptoProviderType(), 0xF0000000)";
inline constexpr char kReleaseContext[] = "CryptReleaseContext(static_cast<HCRYPTPROV>(provider), 0)";

}  // namespace huxwend_common::crypto_provider::calls
