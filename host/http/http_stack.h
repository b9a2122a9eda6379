#pragma once

#include <list>

#include "request.h"

namespace host {

class Host;

namespace http {

// Creates HTTP clients, and owns their requests. Only running requests have threads.
class HttpStack final : public tuva::Implements<IHttpClientFactory> {
public:
    explicit HttpStack(Host& host);
    ~HttpStack() override { Close(); }

    tuva::result_t CreateClient(tuva::ClassId clsid, tuva::InterfacePtr<IHttpClient>& client) override;

    // `Start` uses a new thread, `Run` the calling thread. Both throw 0x80000051 after `Close`.
    void Start(const tuva::InterfacePtr<Request>& request, Request::Report report,
               tuva::ClassId client = kDefaultHttpClient);
    void Run(const tuva::InterfacePtr<Request>& request, Request::Report report);

    // Waits for updates of the user interface and for requests that continue after a proxy login. Returns
    // false at the deadline.
    bool AwaitExpected(Deadline deadline);
    bool IsLoginAwaited();
    // Cancels all requests, and returns after their callbacks.
    void Close();

    tuva::IServiceLocator& locator;

private:
    struct Running {
        tuva::InterfacePtr<Request> request;
        std::jthread thread;
        tuva::ClassId client;
    };
    void Add(const tuva::InterfacePtr<Request>& request, const std::function<std::jthread()>& start,
             tuva::ClassId client = kDefaultHttpClient);

    std::mutex mutex_;
    bool closed_ = false;
    std::list<Running> running_;  // the next `Add` removes ended ones
};

}  // namespace http
}  // namespace host
