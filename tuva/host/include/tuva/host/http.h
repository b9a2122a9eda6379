// The host's HTTP stack. Logics use it through bl/http.
#pragma once

#include "tuva/io.h"
#include "tuva/string.h"

namespace network_services {

inline constexpr tuva::result_t eInvalidPeerCertificate = tuva::Result(0xA0010002);
inline constexpr tuva::result_t eInvalidUrl = tuva::Result(0xA0010003);
inline constexpr tuva::result_t eCouldntResolveProxy = tuva::Result(0xA0010004);
inline constexpr tuva::result_t eCouldntResolveHost = tuva::Result(0xA0010005);
inline constexpr tuva::result_t eCouldntConnect = tuva::Result(0xA0010006);
inline constexpr tuva::result_t eTooManyRedirects = tuva::Result(0xA0010007);
inline constexpr tuva::result_t eSslConnectError = tuva::Result(0xA0010008);
inline constexpr tuva::result_t eProxyConnectForbidden = tuva::Result(0xA0010009);
inline constexpr tuva::result_t eProxyConnectNoAuth = tuva::Result(0xA001000A);
inline constexpr tuva::result_t eProxyConnectOther = tuva::Result(0xA001000B);
inline constexpr tuva::result_t eUnsupportedProtocol = tuva::Result(0xA001000C);
inline constexpr tuva::result_t eUnexpectedNetworkError = tuva::Result(0xA001001E);

enum class HttpMethod : std::uint32_t { Get = 0, Post = 2, Head = 4 };

template <class Text>
struct HttpHeader {
    Text name, value;
};

struct RequestParams {
    tuva::vector_t<HttpHeader<tuva::string16_t>> headers;
    std::uint32_t connectTimeoutMs = 0;  // for each server, including redirects; 0: no limit
    std::uint32_t timeoutMs = 0;         // for the whole request; 0: no limit
    std::uint16_t maxRedirects = 30;
    tuva::InterfacePtr<tuva::IObject> reservedObject;
    tuva::string16_t reservedText;
};

struct HttpResponse {
    tuva::vector_t<HttpHeader<tuva::string8_t>> headers;
    std::uint16_t status = 0;
    tuva::string8_t contentType;
    tuva::string8_t reserved;
};

// The client calls one of these methods, once, on one of its threads. `url` is the requested URL.
struct IHttpRequestCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x880C454B};
    virtual tuva::result_t OnCompleted(std::u16string_view url,
                                       const HttpResponse& response) = 0;  // with any status
    virtual tuva::result_t OnFailed(std::u16string_view url, tuva::result_t error) = 0;
};

// Both methods are safe after the end. Releasing the controller doesn't cancel the request.
struct IHttpRequestController : tuva::IObject {
    // Waits until the callback has returned and been released, unless called from the callback.
    virtual tuva::result_t Wait() = 0;
    virtual tuva::result_t Cancel() = 0;  // the request soon fails with 0x80000051, unless it has ended
};

// The controller also implements the next two interfaces.
struct IHttpRequestProgress : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC3C28966};
    // Unknown totals are 0.
    virtual tuva::result_t GetProgress(std::uint64_t& uploadTotal, std::uint64_t& uploaded,
                                       std::uint64_t& downloadTotal, std::uint64_t& downloaded) = 0;
};
struct IHttpRedirectInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAB3DEFD8};
    virtual tuva::result_t GetEffectiveUrl(tuva::string8_t& url) = 0;
};

// The default method is GET. Only POST sends the body, from its start. `target` may be null, and
// receives the body of the final response. When the product stops, all requests fail with 0x80000051.
struct IHttpClient : tuva::IObject {
    // Returns when the request has ended, and 0 for any HTTP status.
    virtual tuva::result_t Download(std::u16string_view url, const RequestParams& params,
                                    const HttpMethod* method, tuva::IIO* body, tuva::IIO* target,
                                    HttpResponse& response) = 0;
    // Returns immediately. If it fails, the callback isn't called.
    virtual tuva::result_t Start(std::u16string_view url, const RequestParams& params,
                                 const HttpMethod* method, tuva::IIO* body, tuva::IIO* target,
                                 IHttpRequestCallback* callback,
                                 tuva::InterfacePtr<IHttpRequestController>& controller) = 0;
};

// DER certificates: the server's own, then the others in the order in which it sent them.
using CertificateChain = tuva::vector_t<tuva::vector_t<std::uint8_t>>;

struct IServerCertificateVerifier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x72DFAF79};
    // Called for each server with TLS, including redirects, before it receives any part of the request.
    virtual tuva::result_t VerifyServerCertificate(tuva::IObject* context, std::u16string_view url,
                                                   const CertificateChain& chain, bool& trusted) = 0;
};

// The client also implements the next two interfaces.
struct IHttpClientCertificateVerification : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x96242397};
    // Replaces the client's own checks, of the root certificate and of the server's name.
    virtual tuva::result_t SetVerifier(IServerCertificateVerifier* verifier) = 0;
};
struct IHttpClientOptions : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x00F1FCCC};
    virtual tuva::result_t SetMode(std::uint32_t mode) = 0;
};

inline constexpr tuva::ClassId kDefaultHttpClient{0};
inline constexpr tuva::ClassId kErrorReportHttpClient{0x635AEB7D};
inline constexpr tuva::ClassId kAlternateHttpClient{0xC487EAC7};

struct IHttpClientFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8C2A356B};
    virtual tuva::result_t CreateClient(tuva::ClassId clsid, tuva::InterfacePtr<IHttpClient>& client) = 0;
};

}  // namespace network_services
