// REST calls of the portal client. Unlike its other calls, they are real: they use the host's HTTP stack,
// which also ends them at the stop.
#include "bl/product/url_utils.h"
#include "host/portal/portal_client.h"
#include "host/portal/portal_operation.h"
#include "host/process/host.h"
#include "tuva/limited_body.h"

namespace host {
namespace {

using namespace network_services;
using namespace tolk;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;

constexpr std::uint32_t kTimeoutMs = 30'000;
constexpr std::size_t kLargestBody = 4 << 20;

string16_t Encode(std::u16string_view text) {
    string16_t encoded;
    tuva::Check(pp::url_utils::EncodeUrlUtf16(text, encoded));
    return encoded;
}

string16_t MakeUrl(const RestRequest& request) {
    string16_t url = request.url;
    for (const auto& [name, value] : request.pathParameters) {
        const string16_t placeholder = u"<" + name + u">", encoded = Encode(value);
        for (std::size_t at = 0; (at = url.find(placeholder, at)) != url.npos; at += encoded.size())
            url.replace(at, placeholder.size(), encoded);
    }
    for (const auto& [name, value] : request.parameters)
        url += (url.find(u'?') == url.npos ? u"?" : u"&") + Encode(name) + u"=" + Encode(value);
    return url;
}

class RestCall final : public tuva::Implements<IOperationController, IHttpRequestCallback> {
public:
    explicit RestCall(IRestResponseCallback* callback)
        : answer_(tuva::Make<PortalOperation>([this, callback = InterfacePtr(callback)] {
              const RestResponse response = std::move(response_);
              std::ignore = callback->OnResponse(result_, response);
          })) {}

    result_t Start(IHttpClient& client, const RestRequest& request) {
        RequestParams params = request.httpParams;
        params.timeoutMs = kTimeoutMs;
        return client.Start(MakeUrl(request), params, nullptr, nullptr, body_.get(), this, request_);
    }

    bool IsRunning() override { return answer_->IsRunning(); }
    result_t Wait(std::uint32_t milliseconds) override { return answer_->Wait(milliseconds); }
    result_t Cancel() override { return request_->Cancel(); }

    result_t OnCompleted(std::u16string_view, const HttpResponse& response) override {
        return Finish(tuva::Guarded(tuva::ModuleTracer(), [&] {
            response_ = {response.status, response.headers, std::move(body_->text)};
        }));
    }
    result_t OnFailed(std::u16string_view, result_t error) override { return Finish(error); }

private:
    result_t Finish(result_t result) {
        result_ = result;
        answer_->Finish();
        return tuva::sOk;
    }

    const InterfacePtr<tuva::LimitedBody> body_ = tuva::Make<tuva::LimitedBody>(kLargestBody);
    const InterfacePtr<PortalOperation> answer_;
    InterfacePtr<IHttpRequestController> request_;
    result_t result_ = tuva::sOk;
    RestResponse response_;
};

class RestClient final : public tuva::Implements<IRestClientAsync> {
public:
    explicit RestClient(IHttpClientFactory& factory) {
        tuva::Check(factory.CreateClient(kDefaultHttpClient, client_));
    }

    result_t GetAsync(const RestRequest& request, IRestResponseCallback* callback,
                      InterfacePtr<IOperationController>& controller) override {
        controller.reset();
        if (!callback) return tuva::eInvalidArgument;
        const result_t result = tuva::Guarded(tuva::ModuleTracer(), [&] {
            const auto call = tuva::Make<RestCall>(callback);
            controller = call;  // set before the callback can use it
            return call->Start(*client_, request);
        });
        if (Failed(result)) controller.reset();
        return result;
    }

private:
    InterfacePtr<IHttpClient> client_;
};

}  // namespace

result_t PortalClient::CreateRestClient(InterfacePtr<IRestClientAsync>& client) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        client = tuva::Make<RestClient>(*tuva::Get<IHttpClientFactory>(*host_.locator));
    });
}

}  // namespace host
