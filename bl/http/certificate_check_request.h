#pragma once

#include "bl/http/certificate_checker.h"
#include "tuva/trace.h"

namespace bl::http {

// Lives on the stack of one verification, so it needs no reference count.
class CertificateCheckRequest final : public product_platform::ICertificateCheckRequest {
public:
    // Throws if the URL is malformed. `tracer` and `chain` must outlive this object.
    CertificateCheckRequest(tuva::ITracer* tracer, std::u16string_view url,
                            const product_platform::CertificateChain& chain);

    std::uint32_t AddRef() override { return 0; }
    std::uint32_t Release() override { return 0; }
    tuva::result_t QueryInterface(tuva::InterfaceId iid, void** out) override;

    tuva::result_t GetUrlInfo(product_platform::CertificateUrlInfo& info) override;
    tuva::result_t GetCertificateChain(product_platform::CertificateChain& chain) override;
    tuva::result_t GetCertificateHash(tuva::CertificateId& hash) override;

private:
    tuva::ITracer* const tracer_;
    product_platform::CertificateUrlInfo urlInfo_;
    const product_platform::CertificateChain& chain_;
};

}  // namespace bl::http
