// Certificates, chains and stores. Each system store is a registry key, such as
// HKLM\SOFTWARE\Microsoft\SystemCertificates\MY. Its value "LocalizedName" is the displayed name. Trusted
// roots are set through machine/certificates.h.
#pragma once

#include "winapi/types.h"

namespace winapi {

enum class HCERTSTORE : std::uintptr_t {};

inline constexpr DWORD CRYPT_E_NOT_FOUND = 0x80092004;

inline constexpr DWORD CERT_SYSTEM_STORE_LOCAL_MACHINE = 0x20000;
inline constexpr DWORD CERT_SYSTEM_STORE_CURRENT_USER_GROUP_POLICY = 0x70000;
inline constexpr DWORD CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE = 0x90000;
inline constexpr DWORD CERT_SYSTEM_STORE_RELOCATE_FLAG = 0x80000000;

// `store` is a UTF-16 name. Returning FALSE stops the listing.
using CertSystemStoreCallback = BOOL(const void* store, DWORD flags, void* info, void* reserved,
                                     void* argument);
BOOL CertEnumSystemStore(DWORD flags, void* locationParameter, void* argument,
                         CertSystemStoreCallback* callback);

inline constexpr std::uintptr_t CERT_STORE_PROV_MEMORY = 2;
inline constexpr std::uintptr_t CERT_STORE_PROV_SYSTEM_W = 10;
inline constexpr DWORD CERT_STORE_SET_LOCALIZED_NAME_FLAG = 0x2;
inline constexpr DWORD CERT_STORE_READONLY_FLAG = 0x8000;
inline constexpr DWORD CERT_STORE_LOCALIZED_NAME_PROP_ID = 0x1000;

// For a system store, `parameter` is its name, and `flags` contains its location.
HCERTSTORE CertOpenStore(std::uintptr_t provider, DWORD encoding, std::uintptr_t cryptoProvider, DWORD flags,
                         const void* parameter);
BOOL CertCloseStore(HCERTSTORE store, DWORD flags);
// `size` is in bytes and includes the terminator.
BOOL CertGetStoreProperty(HCERTSTORE store, DWORD property, void* data, DWORD* size);

// --- Certificates -------------------------------------------------------------------------------------

inline constexpr DWORD X509_ASN_ENCODING = 1;
inline constexpr DWORD CRYPT_E_ASN1_BADTAG = 0x8009310B;
inline constexpr DWORD NTE_BAD_SIGNATURE = 0x80090006;

struct CERT_INFO {
    struct {
        struct {
            const char* pszObjId;
        } Algorithm;
    } SubjectPublicKeyInfo;
};
struct CERT_CONTEXT {
    const BYTE* pbCertEncoded;
    DWORD cbCertEncoded;
    const CERT_INFO* pCertInfo;
};

const CERT_CONTEXT* CertCreateCertificateContext(DWORD encoding, const BYTE* encoded, DWORD size);
BOOL CertFreeCertificateContext(const CERT_CONTEXT* certificate);
// Supports only stores in memory. Keeps duplicates.
BOOL CertAddEncodedCertificateToStore(HCERTSTORE store, DWORD encoding, const BYTE* encoded, DWORD size,
                                      DWORD disposition, const CERT_CONTEXT** added);
// Supports only SHA-1.
BOOL CryptHashCertificate(std::uintptr_t provider, DWORD algorithm, DWORD flags, const BYTE* encoded,
                          DWORD size, BYTE* hash, DWORD* hashSize);

inline constexpr DWORD CRYPT_VERIFY_CERT_SIGN_SUBJECT_CERT = 2;
inline constexpr DWORD CRYPT_VERIFY_CERT_SIGN_ISSUER_CERT = 2;
BOOL CryptVerifyCertificateSignatureEx(std::uintptr_t provider, DWORD encoding, DWORD subjectType,
                                       const void* subject, DWORD issuerType, const void* issuer, DWORD flags,
                                       void* extra);

// --- Chains -------------------------------------------------------------------------------------------

inline constexpr DWORD CERT_CHAIN_REVOCATION_CHECK_CHAIN = 0x20000000;
inline constexpr DWORD CERT_CHAIN_REVOCATION_CHECK_CACHE_ONLY = 0x80000000;

inline constexpr DWORD CERT_TRUST_IS_NOT_TIME_VALID = 0x1;
inline constexpr DWORD CERT_TRUST_IS_REVOKED = 0x4;
inline constexpr DWORD CERT_TRUST_IS_NOT_SIGNATURE_VALID = 0x8;
inline constexpr DWORD CERT_TRUST_IS_NOT_VALID_FOR_USAGE = 0x10;
inline constexpr DWORD CERT_TRUST_IS_UNTRUSTED_ROOT = 0x20;
inline constexpr DWORD CERT_TRUST_IS_OFFLINE_REVOCATION = 0x1000000;

struct CERT_CHAIN_PARA {
    DWORD cbSize;
    struct {
        DWORD dwType;  // 0: all usages below are required
        struct {
            DWORD cUsageIdentifier;
            const char* const* rgpszUsageIdentifier;
        } Usage;
    } RequestedUsage;
};
struct CERT_CHAIN_ELEMENT {
    const CERT_CONTEXT* pCertContext;
};
struct CERT_SIMPLE_CHAIN {
    DWORD cElement;
    const CERT_CHAIN_ELEMENT* const* rgpElement;  // from the certificate toward the root
};
struct CERT_CHAIN_CONTEXT {
    struct {
        DWORD dwErrorStatus;  // CERT_TRUST_... flags
    } TrustStatus;
    DWORD cChain;
    const CERT_SIMPLE_CHAIN* const* rgpChain;
};

// Builds a chain from the certificate, those in the store, and the machine's roots. Faults are in its status.
BOOL CertGetCertificateChain(std::uintptr_t engine, const CERT_CONTEXT* certificate, const FILETIME* time,
                             HCERTSTORE additionalStore, const CERT_CHAIN_PARA* parameters, DWORD flags,
                             void* reserved, const CERT_CHAIN_CONTEXT** chain);
void CertFreeCertificateChain(const CERT_CHAIN_CONTEXT* chain);

inline constexpr std::uintptr_t CERT_CHAIN_POLICY_SSL = 4;

inline constexpr DWORD CRYPT_E_REVOKED = 0x80092010;
inline constexpr DWORD CRYPT_E_REVOCATION_OFFLINE = 0x80092013;
inline constexpr DWORD TRUST_E_CERT_SIGNATURE = 0x80096004;
inline constexpr DWORD CERT_E_EXPIRED = 0x800B0101;
inline constexpr DWORD CERT_E_UNTRUSTEDROOT = 0x800B0109;
inline constexpr DWORD CERT_E_CN_NO_MATCH = 0x800B010F;
inline constexpr DWORD CERT_E_WRONG_USAGE = 0x800B0110;

struct SSL_EXTRA_CERT_CHAIN_POLICY_PARA {
    DWORD cbSize, dwAuthType, fdwChecks;
    const WCHAR* pwszServerName;
};
struct CERT_CHAIN_POLICY_PARA {
    DWORD cbSize, dwFlags;
    const void* pvExtraPolicyPara;
};
struct CERT_CHAIN_POLICY_STATUS {
    DWORD cbSize, dwError;
};
// Returns TRUE if the check was possible. Its result is in `status`.
BOOL CertVerifyCertificateChainPolicy(std::uintptr_t policy, const CERT_CHAIN_CONTEXT* chain,
                                      const CERT_CHAIN_POLICY_PARA* parameters,
                                      CERT_CHAIN_POLICY_STATUS* status);

}  // namespace winapi
