/*
 * Asks Windows whether a server's certificate chain is trusted for the host in a URL. The first
 * record becomes the certificate to check, and the rest go into a temporary in-memory store that
 * Windows may draw on for issuers. A chain is then built, its elliptic-curve signatures are
 * verified again, and the SSL policy judges the result. If the verdict is that revocation data was
 * offline, these steps run a second time with another revocation flag. Trust needs both a
 * completed check and a zero error in the policy status.
 */
#include "windows_storage.h"

#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/url.h"
#include "winapi/base.h"
#include "winapi/certificates.h"

namespace bl::http {
namespace {

using namespace winapi;
using tuva::result_t;

constexpr char kScope[] = "product_platform::detail::windows::";

constexpr const char* kServerAuthentication = "1.3.6.1.5.5.7.3.1";
constexpr std::string_view kEllipticCurveKey = "1.2.840.10045.2.1";
constexpr std::uintptr_t HCCE_LOCAL_MACHINE = 1;
constexpr DWORD CERT_STORE_CREATE_NEW_FLAG = 0x2000;
constexpr DWORD CERT_STORE_ADD_ALWAYS = 4;
constexpr DWORD AUTHTYPE_SERVER = 2;

// The store overload takes a pointer to the handle, since unique_ptr holds a pointer to its type;
// the handle variable must therefore outlive its owner.
struct Free {
    void operator()(const CERT_CONTEXT* certificate) const { CertFreeCertificateContext(certificate); }
    void operator()(const CERT_CHAIN_CONTEXT* chain) const { CertFreeCertificateChain(chain); }
    void operator()(const HCERTSTORE* store) const { CertCloseStore(*store, 0); }
};
template <class T>
using Owned = std::unique_ptr<const T, Free>;

// Some systems mistake a key on a forged curve for a root's key, so such signatures are verified again.
result_t AdditionalCertificateChainCheck(const CERT_CHAIN_CONTEXT& context) {
    if (context.cChain == 0 || context.rgpChain[0]->cElement == 0) return tuva::eInvalidArgument;
    const CERT_SIMPLE_CHAIN& chain = *context.rgpChain[0];
    // Each element was issued by the one after it: three elements give the pairs (0, 1) and (1,
    // 2), while a single element gives none and passes.
    for (DWORD i = 1; i < chain.cElement; ++i) {
        const CERT_CONTEXT* const subject = chain.rgpElement[i - 1]->pCertContext;
        const CERT_CONTEXT* const issuer = chain.rgpElement[i]->pCertContext;
        if (issuer->pCertInfo->SubjectPublicKeyInfo.Algorithm.pszObjId != kEllipticCurveKey) continue;
        if (CryptVerifyCertificateSignatureEx(0, X509_ASN_ENCODING, CRYPT_VERIFY_CERT_SIGN_SUBJECT_CERT,
                                              subject, CRYPT_VERIFY_CERT_SIGN_ISSUER_CERT, issuer, 0,
                                              nullptr))
            continue;
        // The last error has to be read before another call replaces it. If it maps to a success
        // code, eInvalidSignature is returned instead, so that a failed verification can't pass.
        const result_t error = tuva::windows::ResultCodeFromLastError();
        return Failed(error) ? error : tuva::eInvalidSignature;
    }
    return tuva::sOk;
}

// Returns whether the policy was checked; `status` holds its verdict.
bool GetAndVerifyCertificateChain(tuva::ITracer* tracer, const CERT_CONTEXT& certificate, HCERTSTORE others,
                                  const tuva::string16_t& serverName, DWORD flags,
                                  CERT_CHAIN_POLICY_STATUS& status) {
    TUVA_TRACE(tracer, 700) << kScope << "GetAndVerifyCertificateChain begin";
    TUVA_TRACE(tracer, 700) << "CertGetCertificateChain begin";
    const CERT_CHAIN_PARA usage{sizeof usage, {0, {1, &kServerAuthentication}}};
    const CERT_CHAIN_CONTEXT* built = nullptr;
    // Success means that a chain was built, not that it is trusted; problems such as an unknown
    // root are recorded in the chain and judged by the policy check.
    if (!CertGetCertificateChain(HCCE_LOCAL_MACHINE, &certificate, nullptr, others, &usage, flags, nullptr,
                                 &built)) {
        const DWORD error = GetLastError();
        TUVA_TRACE(tracer, 500) << "CertGetCertificateChain failed. Last error - " << error;
        return false;
    }
    const Owned<CERT_CHAIN_CONTEXT> chain(built);

    TUVA_TRACE(tracer, 700) << "AdditionalCertificateChainCheck begin";
    // A failure here returns false with `status` untouched, so the caller must look at the return
    // value first.
    if (Failed(AdditionalCertificateChainCheck(*chain))) {
        TUVA_TRACE(tracer, 700) << "Certificate untrusted by CVE-2020-0601 check";
        return false;
    }

    TUVA_TRACE(tracer, 700) << "CertVerifyCertificateChainPolicy begin";
    const SSL_EXTRA_CERT_CHAIN_POLICY_PARA ssl{sizeof ssl, AUTHTYPE_SERVER, 0, serverName.c_str()};
    const CERT_CHAIN_POLICY_PARA policy{sizeof policy, 0, &ssl};
    const bool checked =
        CertVerifyCertificateChainPolicy(CERT_CHAIN_POLICY_SSL, chain.get(), &policy, &status);
    TUVA_TRACE(tracer, 700) << "CertVerifyCertificateChainPolicy result - " << checked << ", error - "
                            << status.dwError;
    return checked;
}

}  // namespace

bool IsCertificateTrustedByWindowsStorage(tuva::ITracer* tracer, std::u16string_view url,
                                          const network_services::CertificateChain& chain) {
    TUVA_TRACE(tracer, 700) << kScope << "IsCertificateTrustedByWindowsStorage begin";
    tuva::Check(!chain.empty());
    const Owned<CERT_CONTEXT> own(
        CertCreateCertificateContext(X509_ASN_ENCODING, chain[0].data(), chain[0].size()));
    tuva::Check(own != nullptr);

    const HCERTSTORE others =
        CertOpenStore(CERT_STORE_PROV_MEMORY, 0, 0, CERT_STORE_CREATE_NEW_FLAG, nullptr);
    tuva::Check(others != HCERTSTORE{});
    const Owned<HCERTSTORE> closeAtEnd(&others);
    // A record that can't be added is skipped, because Windows may still find the issuer
    // elsewhere; if it doesn't, the verdict will show it. With a chain of one record the loop does
    // nothing.
    for (const auto& other : std::span(chain).subspan(1)) {
        if (CertAddEncodedCertificateToStore(others, X509_ASN_ENCODING, other.data(), other.size(),
                                             CERT_STORE_ADD_ALWAYS, nullptr))
            continue;
        const DWORD error = GetLastError();
        TUVA_TRACE(tracer, 300) << "Failed to add certificate to store, error " << error;
    }

    const auto name =
        tuva::text::Cast<tuva::string16_t>(tuva::network::SplitUrl(tuva::text::Utf16ToUtf8(url)).host);
    // A zero error reads as success, so this initial value means nothing until `checked` is true.
    CERT_CHAIN_POLICY_STATUS status{sizeof status, 0};
    bool checked =
        GetAndVerifyCertificateChain(tracer, *own, others, name, CERT_CHAIN_REVOCATION_CHECK_CHAIN, status);
    // Other verdicts, such as a wrong host name, are final. The retry overwrites `checked`, so a
    // second build that fails also ends in false.
    if (checked && status.dwError == CRYPT_E_REVOCATION_OFFLINE) {
        TUVA_TRACE(tracer, 500) << "Checking revocation through cache only";
        checked = GetAndVerifyCertificateChain(tracer, *own, others, name,
                                               CERT_CHAIN_REVOCATION_CHECK_CACHE_ONLY, status);
    }
    TUVA_TRACE(tracer, 700) << kScope << "IsCertificateTrustedByWindowsStorage end";
    return checked && status.dwError == 0;
}

}  // namespace bl::http
