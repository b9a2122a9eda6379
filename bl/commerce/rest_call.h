// Sends REST requests, and maps the responses to results.
#pragma once

#include "tuva/event_proxy.h"
#include "tuva/host/portal_rest.h"

namespace bl::commerce {

struct Endpoint {
    std::u16string_view placeholder;  // variable that replaces `byDefault`
    std::u16string_view byDefault;
};
inline constexpr Endpoint kCatalogEndpoint{u"%GetProductCatalogEndpointUrl%",
                                           u"https://static.norvane.example/saleitems"};
inline constexpr Endpoint kOfferEndpoint{u"%OfferProductMethodUrl%", u"https://offers.norvane.example/api"};

// Appends `piece` after exactly one slash, or without one if the URL is empty.
void AppendUrlPath(tolk::RestRequest& request, std::u16string_view piece);
tolk::RestRequest MakeRestRequest(tuva::IServiceLocator& locator, const Endpoint& endpoint,
                                  std::u16string_view path);

tuva::InterfacePtr<tolk::IRestClientAsync> CreateRestClient(tuva::IServiceLocator& locator);

struct IRestResponseSink : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6BF04620};
    // The result is 0 for status 200 and 1 for 304. On failure, `body` and `headers` are empty.
    virtual tuva::result_t OnRestResponse(tuva::result_t result, std::string_view body,
                                          const tolk::RestHeaders& headers) = 0;
};

class CallbackProxy final : public tuva::EventProxy<IRestResponseSink> {
public:
    using EventProxy::EventProxy;
    tuva::result_t OnRestResponse(tuva::result_t result, std::string_view body,
                                  const tolk::RestHeaders& headers) override {
        return Forward(&IRestResponseSink::OnRestResponse, result, body, headers);
    }
};

// The callback maps the HTTP status to a result, and calls the sink.
tuva::InterfacePtr<tolk::IRestResponseCallback> MakeRestResponseCallback(
    tuva::IServiceLocator& locator, tuva::InterfacePtr<tuva::ITracer> tracer,
    tuva::InterfacePtr<IRestResponseSink> sink);

}  // namespace bl::commerce
