#pragma once

#include <list>

#include "request.h"

namespace host {

class Host;

namespace http {

// Makes the clients, and owns their requests. Each has a thread for as long as it runs, so an idle client has
// none.
class HttpStack final : public tuva::Implements<IHttpClientFactory> {
public:
    explicit HttpStack(Host& host);
    ~HttpStack() override { Close(); }

    tuva::result_t CreateClient(tuva::ClassId clsid, tuva::InterfacePtr<IHttpClient>& client) override;

    // On a new thread, or on the calling one. They throw 0x80000051 once it is closed.
    void Start(const tuva::InterfacePtr<Request>& request, Request::Report report,
               tuva::ClassId client = kDefaultHttpClient);
    void Run(const tuva::InterfacePtr<Request>& request, Request::Report report);

    // Until nothing is under way that the user waits for: updates of the user interface, and requests for
    // which he has logged in at a proxy. False at the deadline.
    bool AwaitExpected(Deadline deadline);
    bool IsLoginAwaited();  // from the user, at a proxy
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
    std::list<Running> running_;  // and those that have ended since the last start
};

}  // namespace http
}  // namespace host
