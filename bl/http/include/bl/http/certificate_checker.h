// Checks servers' certificates.
#pragma once

#include "tuva/host/http.h"
#include "tuva/host/reputation_network.h"

namespace product_platform {

using network_services::CertificateChain;

struct CertificateUrlInfo {
    tuva::string8_t host;
    std::uint32_t port = 0;
    tuva::string8_t ip;
};

struct ICertificateCheckRequest : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD247A30E};
    virtual tuva::result_t GetUrlInfo(CertificateUrlInfo& info) = 0;
    virtual tuva::result_t GetCertificateChain(CertificateChain& chain) = 0;
    virtual tuva::result_t GetCertificateHash(tuva::CertificateId& hash) = 0;  // of the server's certificate
};

struct CertificateVerdict {
    enum class Verdict : std::uint32_t { Trusted = 0, Untrusted = 1 };
    enum class Code : std::uint32_t {
        Unspecified = 0,
        CertificateRevoked = 1,
        FakeCertificate = 2,
        InvalidChain = 3,
        DomainNotMatch = 4,
        InvalidPurpose = 5,
        InvalidTime = 6,
        InvalidStructure = 7,
        ServiceUnavailable = 255,
        CannotRetrieveCertificateData = 257,
    };

    Verdict verdict = Verdict::Untrusted;
    Code code = Code::Unspecified;
    bool certain = false;  // false: the machine's certificate store decides

    bool operator==(const CertificateVerdict&) const = default;
};

// Asks the reputation network. Doesn't keep the request.
struct ICertificateChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF44FB957};
    virtual tuva::result_t CheckCertificate(ICertificateCheckRequest* request,
                                            CertificateVerdict& verdict) = 0;
    virtual tuva::result_t CheckCertificateForHttpClient(ICertificateCheckRequest* request,
                                                         CertificateVerdict& verdict) = 0;
};

}  // namespace product_platform

namespace updater {

// Asks only the machine's certificate store.
struct ICertificateValidator : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x626BF7DD};
    // Returns 0 if the chain is trusted, else 1 or an error.
    virtual tuva::result_t ValidateCertificateChain(std::string_view url, tuva::IObject* context,
                                                    const network_services::CertificateChain& chain) = 0;
};

}  // namespace updater
