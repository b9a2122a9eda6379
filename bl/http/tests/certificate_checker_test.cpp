#include "bl/http/http_client_factory.h"
#include "certificate_check_request.h"
#include "testing/certificates.h"
#include "testing/logic_test.h"
#include "winapi/machine/certificates.h"

namespace bl::http {

extern const product_platform::LogicRegistryRecord kCertificateCheckerLogic;

namespace {

using namespace network_services;
using namespace product_platform;
using namespace std::chrono_literals;
using enum CertificateVerdict::Code;
using testing::HasSubstr;
using tuva::CertificateReputation;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using Said = CertificateReputation::Verdict;
using Verdict = CertificateVerdict::Verdict;

struct Network final : tuva::Implements<tuva::ICertificateReputationService> {
    result_t CheckById(std::string_view host, std::string_view, std::uint16_t port,
                       const tuva::CertificateId&, CertificateReputation& answer) override {
        asked += std::string(host) + ":" + std::to_string(port) + " ";
        return answer = byId, result;
    }
    result_t CheckByRawData(std::string_view, std::string_view, std::uint16_t, const CertificateChain& chain,
                            CertificateReputation& answer) override {
        asked += "chain of " + std::to_string(chain.size()) + " ";
        return answer = byChain, sOk;
    }
    std::uint32_t GetStatus() override { return status; }

    CertificateReputation byId{Said::Unknown, 1}, byChain;
    result_t result = sOk;
    std::uint32_t status = 0;
    std::string asked;
};

struct Client final : tuva::Implements<IHttpClientFactory, IHttpClient, IHttpClientCertificateVerification,
                                       IHttpClientOptions> {
    result_t CreateClient(tuva::ClassId, InterfacePtr<IHttpClient>& client) override {
        return client = InterfacePtr<IHttpClient>(this), sOk;
    }
    result_t Download(std::u16string_view, const RequestParams&, const HttpMethod*, tuva::IIO*, tuva::IIO*,
                      HttpResponse&) override {
        return tuva::eNotImplemented;
    }
    result_t Start(std::u16string_view, const RequestParams&, const HttpMethod*, tuva::IIO*, tuva::IIO*,
                   IHttpRequestCallback*, InterfacePtr<IHttpRequestController>&) override {
        return tuva::eNotImplemented;
    }
    result_t SetVerifier(IServerCertificateVerifier* given) override {
        return verifier = InterfacePtr(given), sOk;
    }
    result_t SetMode(std::uint32_t) override { return tuva::eNotImplemented; }

    InterfacePtr<IServerCertificateVerifier> verifier;
};

struct CertificateCheckerTest : vesp::LogicTest {
    CertificateCheckerTest() {
        Register(kCertificateCheckerLogic);
        locator->Add<tuva::ICertificateReputationService>(network, Network::kHttpClientKey);
        root.Trust();
        for (const auto& der : {middle.Issue("a.example").Der(), middle.Der()})
            chain.emplace_back(der.begin(), der.end());
    }

    CertificateVerdict Check(std::u16string_view url = u"https://a.example/") {
        CertificateCheckRequest request(tracer.get(), url, chain);
        CertificateVerdict verdict;
        EXPECT_EQ(Get<ICertificateChecker>()->CheckCertificateForHttpClient(&request, verdict), sOk);
        return verdict;
    }
    std::string Asked() { return std::exchange(network->asked, {}); }
    result_t Validate() {
        return Get<updater::ICertificateValidator>()->ValidateCertificateChain("https://a.example/x", nullptr,
                                                                               chain);
    }

    const InterfacePtr<Network> network = tuva::Make<Network>();
    const vesp::Certificate root = vesp::Certificate::MakeRoot(),
                            middle = root.Issue("Middle", {.authority = true});
    CertificateChain chain;
};

TEST_F(CertificateCheckerTest, TranslatesTheNetworksVerdicts) {
    const std::pair<CertificateReputation, CertificateVerdict> cases[] = {
        {{Said::Trusted, 0}, {Verdict::Trusted, Unspecified, true}},
        {{Said::Untrusted, 1}, {Verdict::Untrusted, InvalidChain, true}},
        {{Said::Untrusted, 7}, {Verdict::Untrusted, CertificateRevoked, true}},
        {{Said::Untrusted, 13}, {Verdict::Untrusted, FakeCertificate, true}},
        {{Said::Unknown, 4}, {Verdict::Untrusted, InvalidTime, false}},
        {{Said::Unknown, 10}, {Verdict::Untrusted, InvalidStructure, false}},
        {{Said::Unknown, 14}, {Verdict::Trusted, FakeCertificate, false}},
        {{Said::Unknown, 15}, {Verdict::Untrusted, Unspecified, false}},
        {{Said{3}, 8}, {Verdict::Untrusted, DomainNotMatch, false}},
    };
    for (const auto& [said, verdict] : cases) {
        network->byId = said;
        EXPECT_EQ(Check(), verdict) << said.code;
        EXPECT_EQ(Asked(), "a.example:443 ");
        Advance(301s);
    }
    network->byId = {Said::Unknown, 1}, network->byChain = {Said::Untrusted, 9};
    EXPECT_TRUE(Check(u"https://a.example:8443").certain);
    EXPECT_EQ(Asked(), "a.example:8443 chain of 2 ");
    EXPECT_THAT(Traces(), HasSubstr("ip: []; verdict: Untrusted (InvalidChain)"));
}

TEST_F(CertificateCheckerTest, CachesTrustedVerdictsForFiveMinutes) {
    const auto asks = [&](std::u16string_view url = u"https://a.example") {
        return Check(url), !Asked().empty();
    };
    network->byId = {Said::Untrusted};
    EXPECT_TRUE(asks() && asks());
    network->byId = {Said::Trusted};
    EXPECT_TRUE(asks() && asks(u"https://b.example") && asks(u"https://a.example:444"));
    Advance(300s);
    EXPECT_FALSE(asks());
    Advance(1ms);
    EXPECT_TRUE(asks());

    machine.clock().SetTime(machine.clock().Now() - 3600 * 10'000'000ull);
    EXPECT_FALSE(asks());
    Advance(301s);
    EXPECT_TRUE(asks());
    std::swap(chain[0], chain[1]);
    EXPECT_TRUE(asks());
}

TEST_F(CertificateCheckerTest, ReturnsAnUncertainVerdictWithoutAnAnswer) {
    network->byId = {Said::Trusted};
    network->result = tuva::eUnexpected;
    EXPECT_EQ(Check(), CertificateVerdict{.code = ServiceUnavailable});
    network->result = sOk, network->status = 5;
    EXPECT_EQ(Check(), CertificateVerdict{.code = ServiceUnavailable});
    chain.clear();
    EXPECT_EQ(Check(), CertificateVerdict{.code = CannotRetrieveCertificateData});

    CertificateCheckRequest request(tracer.get(), u"https://a.example", chain);
    CertificateVerdict verdict;
    // This function uses another service, which is missing.
    EXPECT_TRUE(Failed(Get<ICertificateChecker>()->CheckCertificate(&request, verdict)));
}

TEST_F(CertificateCheckerTest, VerifiesSignaturesAgainAndUsesCachedRevocation) {
    chain.push_back({1, 2, 3});
    EXPECT_EQ(Validate(), sOk);
    for (const winapi::DWORD error : {0x80090006u, 0x20000000u}) {  // the second error maps to success
        machine.Fail("CryptVerifyCertificateSignatureEx", {.error = error, .call = 2});
        EXPECT_EQ(Validate(), tuva::sFalse);
    }
    using enum winapi::Revocation;
    for (const auto& [state, result, builds] :
         {std::tuple(OfflineButCached, sOk, 2), {Offline, tuva::sFalse, 2}, {Revoked, tuva::sFalse, 1}}) {
        const int before = machine.Calls("CertGetCertificateChain");
        winapi::SetRevocation(middle.Der(), state);
        EXPECT_EQ(Validate(), result);
        EXPECT_EQ(machine.Calls("CertGetCertificateChain") - before, builds);
    }
    EXPECT_THAT(machine.OpenHandles(), testing::Each(testing::Not(HasSubstr("Certificate"))));
}

TEST_F(CertificateCheckerTest, TrustsNoServerWhenTheCheckFails) {
    const auto client = tuva::Make<Client>();
    const auto services = tuva::Make<host::ServiceLocator>();
    services->Add<IHttpClientFactory>(client);
    services->Add<tuva::ITracer>(tracer);
    services->Add(tuva::Get<tuva::IAllocator>(*locator));
    HttpClientFactory::CreateHttpClient(*services, kDefaultHttpClient);
    const auto verifier = std::move(client->verifier);
    const auto verify = [&](std::u16string_view url, const CertificateChain& shown) {
        bool trusted = true;
        const result_t result = verifier->VerifyServerCertificate(nullptr, url, shown, trusted);
        return std::pair(Succeeded(result), trusted);
    };
    constexpr std::pair kFailed(false, false);

    EXPECT_EQ(verify(u"https://a.example", chain), kFailed);  // the checker is missing
    services->Add(Get<ICertificateChecker>());
    EXPECT_EQ(verify(u"https://a.example", chain), std::pair(true, true));
    EXPECT_EQ(verify(u"https://b.example", chain), std::pair(true, false));
    EXPECT_EQ(verify(u"https://a.example:port", chain), kFailed);
    EXPECT_EQ(verify(u"https://a.example", {}), kFailed);
    EXPECT_EQ(verify(u"https://a.example", {{1, 2, 3}}), kFailed);
}

}  // namespace
}  // namespace bl::http
