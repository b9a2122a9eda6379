// One download or upload at a time, with its progress every second.
//
//   HttpClient client(locator, network_services::kDefaultHttpClient, true);
//   client.Get(url, file.get(), [](tuva::result_t result, auto& type, auto& url) { ... }, [](auto...) {});
//
// Both callbacks run on a thread of the client's own, outside its locks. They may start the next request, or
// destroy the client.
//
// HttpClientFactory makes one with headers or time-outs of its own. A server is trusted when the reputation
// network is certain of it, else when the machine's store is. The host's stack (host/http/) leaves only by a
// route of the machine, to loopback; at the stop it cancels all requests and refuses new ones. In a test,
// vesp::LoopbackServer is such a server, routed and trusted.
#pragma once

#include <functional>
#include <mutex>

#include "tuva/host/http.h"
#include "tuva/service_locator.h"

namespace product_platform {

class HttpRequestSink;

class HttpClient {
public:
    // Once for every request that has started. A status of 300 or more is 0x8000004B, five minutes in which
    // nothing moves are 0x80000221. The type is in lower case, the URL the one after all redirects.
    using Completion = std::function<void(tuva::result_t result, const tuva::string8_t& contentType,
                                          const tuva::string16_t& effectiveUrl)>;
    // The time that is left is -1 while it is unknown.
    using Progress = std::function<void(std::uint64_t transferred, std::uint64_t total, std::int32_t etaMs)>;

    // Without `verifyCertificates` the host's own check holds instead of the product's.
    HttpClient(tuva::IServiceLocator& locator, tuva::ClassId clsid, bool verifyCertificates);
    // Cancels, and returns after the completion: not for who holds a lock that the callbacks take. From
    // within a callback it returns at once, and no other one follows.
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    HttpClient& operator=(const HttpClient&) = delete;

    // They throw when a request runs, or this one can't start.
    void Get(std::u16string_view url, tuva::IIO* target, Completion completion, Progress progress,
             const network_services::RequestParams& params = {});
    void Post(std::u16string_view url, tuva::IIO* body, Completion completion, Progress progress);
    void Cancel();  // the completion follows

private:
    network_services::IHttpClient& HostClient();

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::ClassId clsid_;
    const bool verifyCertificates_;
    const tuva::InterfacePtr<HttpRequestSink> sink_;

    std::mutex clientLock_;
    tuva::InterfacePtr<network_services::IHttpClient> client_;  // made for the first request
};

}  // namespace product_platform
