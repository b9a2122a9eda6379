#include "bl/http/http_client_factory.h"

#include "certificate_check_request.h"
#include "tuva/url.h"
#include "windows_storage.h"

namespace product_platform::HttpClientFactory {
namespace {

using namespace network_services;
using tuva::InterfacePtr;
using tuva::result_t;

class ServerCertificateVerifier final : public tuva::Implements<IServerCertificateVerifier> {
public:
    explicit ServerCertificateVerifier(tuva::IServiceLocator& locator) : environment_(locator) {}

    result_t VerifyServerCertificate(tuva::IObject*, std::u16string_view url, const CertificateChain& chain,
                                     bool& trusted) override {
        TUVA_TRACE(tracer(), 700) << "Checking SSL certificate for url " << tuva::network::ServerOf(url);
        trusted = false;
        return tuva::Guarded(tracer(), [&] { trusted = IsTrusted(url, chain); });
    }

private:
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    bool IsTrusted(std::u16string_view url, const CertificateChain& chain) const {
        const auto checker = tuva::Get<ICertificateChecker>(*environment_.locator);
        bl::http::CertificateCheckRequest request(tracer(), url, chain);
        CertificateVerdict answer;
        tuva::Check(checker->CheckCertificateForHttpClient(&request, answer));
        const bool trusted = answer.verdict == CertificateVerdict::Verdict::Trusted;
        TUVA_TRACE(tracer(), 700) << "ZEPH certificate check result: "
                                  << (trusted ? "trusted" : "not trusted");
        if (answer.certain) return trusted;
        TUVA_TRACE(tracer(), 700) << "ZEPH certificate check result is not certain";
        return bl::http::IsCertificateTrustedByWindowsStorage(tracer(), url, chain);
    }

    const tuva::ObjectEnvironment environment_;
};

template <class I>
InterfacePtr<I> Query(IHttpClient& client) {
    InterfacePtr<I> found;
    tuva::Check(client.QueryInterface(I::kIid, found.PutVoid()));
    return found;
}

}  // namespace

InterfacePtr<IHttpClient> GetHttpClient(tuva::IServiceLocator& locator, tuva::ClassId clsid) {
    InterfacePtr<IHttpClient> client;
    const result_t result = tuva::Get<IHttpClientFactory>(locator)->CreateClient(clsid, client);
    if (Failed(result)) throw tuva::CheckResultFailedException(result) << "Failed to get http client";
    return client;
}

InterfacePtr<IHttpClient> CreateHttpClient(tuva::IServiceLocator& locator, tuva::ClassId clsid,
                                           std::uint32_t mode) {
    InterfacePtr<IHttpClient> client = GetHttpClient(locator, clsid);
    const auto verification = Query<IHttpClientCertificateVerification>(*client);
    tuva::Check(verification->SetVerifier(tuva::Make<ServerCertificateVerifier>(locator).get()));
    std::ignore = Query<IHttpClientOptions>(*client)->SetMode(mode);
    return client;
}

}  // namespace product_platform::HttpClientFactory
