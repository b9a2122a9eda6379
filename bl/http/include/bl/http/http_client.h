// Runs one download or upload at a time, with progress every second.
//
//   HttpClient client(locator, network_services::kDefaultHttpClient, true);
//   client.Get(url, file.get(), [](tuva::result_t result, auto& type, auto& url) { ... }, [](auto...) {});
//
// Both callbacks run on the client's own thread, outside its locks. They may destroy the client, and the
// completion may start the next request.
//
// For other requests, HttpClientFactory creates clients of the host. The host's stack (host/http/) reaches
// only loopback servers, by routes of the machine. When the product stops, it cancels all requests and
// refuses new ones. In tests, use vesp::LoopbackServer, which is routed and trusted.
#pragma once

#include <functional>
#include <mutex>

#include "tuva/host/http.h"
#include "tuva/service_locator.h"

namespace product_platform {

class HttpRequestSink;

class HttpClient {
public:
    // Called once for each started request. A status of 300 or more gives 0x8000004B; five minutes without
    // progress give 0x80000221. `contentType` is lowercase. `effectiveUrl` is the URL after redirects if
    // there was a response.
    using Completion = std::function<void(tuva::result_t result, const tuva::string8_t& contentType,
                                          const tuva::string16_t& effectiveUrl)>;
    // The remaining time is -1 if it's unknown.
    using Progress = std::function<void(std::uint64_t transferred, std::uint64_t total, std::int32_t etaMs)>;

    // Without `verifyCertificates`, the host's own check replaces the product's.
    HttpClient(tuva::IServiceLocator& locator, tuva::ClassId clsid, bool verifyCertificates);
    // Cancels the request, and returns after its completion, so don't hold a lock that the callbacks take.
    // Within a callback, it only ends the request, and no other callback follows.
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    HttpClient& operator=(const HttpClient&) = delete;

    // Both functions throw if a request is already running, or this one can't start.
    void Get(std::u16string_view url, tuva::IIO* target, Completion completion, Progress progress,
             const network_services::RequestParams& params = {});
    void Post(std::u16string_view url, tuva::IIO* body, Completion completion, Progress progress);
    void Cancel();  // the completion is still called

private:
    network_services::IHttpClient& HostClient();

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::ClassId clsid_;
    const bool verifyCertificates_;
    const tuva::InterfacePtr<HttpRequestSink> sink_;

    std::mutex clientLock_;
    tuva::InterfacePtr<network_services::IHttpClient> client_;  // created at its first use
};

}  // namespace product_platform
