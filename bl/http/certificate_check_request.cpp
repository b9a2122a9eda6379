/*
 * Offers a certificate chain and the host and port of its URL to a certificate checker. The
 * constructor splits the URL once; the getters copy out stored data, with exceptions turned into
 * result codes, and the hash is computed at each request.
 */
#include "certificate_check_request.h"

#include "tuva/exception.h"
#include "tuva/expect.h"
#include "tuva/text.h"
#include "tuva/url.h"
#include "winapi/certificates.h"
#include "winapi/crypto.h"

namespace bl::http {

using namespace product_platform;
using tuva::result_t;

CertificateCheckRequest::CertificateCheckRequest(tuva::ITracer* tracer, std::u16string_view url,
                                                 const CertificateChain& chain)
    : tracer_(tracer), chain_(chain) {
    const tuva::string8_t text = tuva::text::Utf16ToUtf8(url);
    const tuva::network::UrlParts parts = tuva::network::SplitUrl(text);
    urlInfo_.host = parts.host;
    // A URL without a port gets 443 whatever its scheme. stoi throws if the port doesn't start
    // with a number or overflows an int.
    urlInfo_.port = parts.port.empty() ? 443 : std::stoi(std::string(parts.port));
}

result_t CertificateCheckRequest::QueryInterface(tuva::InterfaceId iid, void** out) {
    *out = iid == IObject::kIid || iid == kIid ? this : nullptr;
    return *out ? tuva::sOk : tuva::eInterfaceNotSupported;
}

result_t CertificateCheckRequest::GetUrlInfo(CertificateUrlInfo& info) {
    return tuva::Guarded(tracer_, [&] { info = urlInfo_; });
}

result_t CertificateCheckRequest::GetCertificateChain(CertificateChain& chain) {
    return tuva::Guarded(tracer_, [&] { chain = chain_; });
}

result_t CertificateCheckRequest::GetCertificateHash(tuva::CertificateId& hash) {
    // front() on an empty chain would be undefined behaviour.
    if (!tuva::Expect(tracer_, !chain_.empty(), "!m_certificateChain.empty()")) return tuva::eUnexpected;
    const auto& own = chain_.front();
    // In and out: the buffer's capacity going in, the hash's length coming back.
    winapi::DWORD size = hash.size();
    return winapi::CryptHashCertificate(0, winapi::CALG_SHA1, 1, own.data(), own.size(), hash.data(), &size)
               ? tuva::sOk
               : tuva::windows::ResultCodeFromLastError();
}

}  // namespace bl::http
