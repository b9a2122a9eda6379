#include "http_stack.h"

#include "host/http/login.h"
#include "host/process/host.h"

namespace host::http {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;

class Client final
    : public tuva::Implements<IHttpClient, IHttpClientCertificateVerification, IHttpClientOptions> {
public:
    Client(HttpStack& stack, tuva::ClassId clsid) : stack_(&stack), clsid_(clsid) {}

    result_t Download(std::u16string_view url, const RequestParams& params, const HttpMethod* method,
                      tuva::IIO* body, tuva::IIO* target, HttpResponse& response) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            result_t result = tuva::eOutOfMemory;
            stack_->Run(tuva::Make<Request>(stack_->locator, url, params, method, body, target, verifier()),
                        [&](result_t ended, const HttpResponse& answer) {
                            if (Succeeded(ended)) response = answer;
                            result = ended;
                        });
            return result;
        });
    }

    result_t Start(std::u16string_view url, const RequestParams& params, const HttpMethod* method,
                   tuva::IIO* body, tuva::IIO* target, IHttpRequestCallback* callback,
                   InterfacePtr<IHttpRequestController>& controller) override {
        if (!callback) return tuva::eInvalidArgument;
        const result_t result = tuva::Guarded(tuva::ModuleTracer(), [&] {
            const auto request =
                tuva::Make<Request>(stack_->locator, url, params, method, body, target, verifier());
            controller = request;  // set before the callback can use it
            stack_->Start(
                request,
                [client = InterfacePtr(this), callback = InterfacePtr(callback), url = tuva::string16_t(url)](
                    result_t ended, const HttpResponse& response) {
                    std::ignore = Succeeded(ended) ? callback->OnCompleted(url, response)
                                                   : callback->OnFailed(url, ended);
                },
                clsid_);
        });
        if (Failed(result)) controller.reset();
        return result;
    }

    result_t SetVerifier(IServerCertificateVerifier* verifier) override {
        InterfacePtr<IServerCertificateVerifier> other(verifier);
        std::scoped_lock lock(mutex_);
        std::swap(verifier_, other);
        return tuva::sOk;
    }

    result_t SetMode(std::uint32_t) override { return tuva::sOk; }

private:
    InterfacePtr<IServerCertificateVerifier> verifier() {
        std::scoped_lock lock(mutex_);
        return verifier_;
    }

    const InterfacePtr<HttpStack> stack_;
    const tuva::ClassId clsid_;
    std::mutex mutex_;
    InterfacePtr<IServerCertificateVerifier> verifier_;
};

}  // namespace

HttpStack::HttpStack(Host& host) : locator(*host.locator) {}

result_t HttpStack::CreateClient(tuva::ClassId clsid, InterfacePtr<IHttpClient>& client) {
    if (clsid != kDefaultHttpClient && clsid != kErrorReportHttpClient && clsid != kAlternateHttpClient)
        return tuva::eClassNotFound;
    return tuva::Guarded(tuva::ModuleTracer(), [&] { client = tuva::Make<Client>(*this, clsid); });
}

void HttpStack::Add(const InterfacePtr<Request>& request, const std::function<std::jthread()>& start,
                    tuva::ClassId client) {
    std::list<Running> added(1);  // nothing may fail after the thread has started
    std::scoped_lock lock(mutex_);
    if (closed_) throw tuva::ResultCodeException(tuva::eOperationCancelled);
    running_.remove_if([](const Running& other) { return other.request->HasEnded(); });
    added.front() = {request, start(), client};
    running_.splice(running_.end(), added);
}

void HttpStack::Start(const InterfacePtr<Request>& request, Request::Report report, tuva::ClassId client) {
    const auto start = [&] {
        return std::jthread([request, report = std::move(report)]() mutable {
            request->Run(std::exchange(report, nullptr));
        });
    };
    Add(request, start, client);
}

void HttpStack::Run(const InterfacePtr<Request>& request, Request::Report report) {
    Add(request, [] { return std::jthread(); });
    request->Run(std::move(report));
}

bool HttpStack::AwaitExpected(Deadline deadline) {
    std::vector<InterfacePtr<Request>> expected;
    {
        std::scoped_lock lock(mutex_);
        for (const Running& one : running_)
            if (one.client == kAlternateHttpClient || one.request->HasAskedForLogin())
                expected.push_back(one.request);
    }
    return std::ranges::all_of(expected, [&](const auto& request) { return request->AwaitRest(deadline); });
}

bool HttpStack::IsLoginAwaited() {
    std::scoped_lock lock(mutex_);
    return std::ranges::any_of(running_, [](const Running& one) { return one.request->IsAtLogin(); });
}

void HttpStack::Close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    const std::list<Running> all = std::exchange(running_, {});
    lock.unlock();
    for (const Running& one : all) std::ignore = one.request->Cancel();
    for (const Running& one : all) std::ignore = one.request->Wait();
}

bool IsLoginAwaited(Host& host) {
    return host.Get<HttpStack>().IsLoginAwaited();
}

}  // namespace host::http
