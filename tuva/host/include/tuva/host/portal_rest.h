// REST calls through the portal client.
#pragma once

#include "tuva/host/http.h"
#include "tuva/host/portal_client.h"

namespace tolk {

struct RestParameter {
    tuva::string16_t Name, Value;
};
struct RestArrayParameter {
    tuva::string16_t name;
    std::uint32_t flag = 0;  // 1: repeat the name for each value
};

struct RestRequest {
    network_services::RequestParams httpParams;
    tuva::string16_t url;
    // The client percent-encodes both. `parameters` form the query, and `pathParameters` replace "<Name>" in
    // the URL.
    tuva::vector_t<RestParameter> parameters, pathParameters;
    std::uint32_t checkAccess = 0;
    bool allowTolkTelemetrySending = false;
    bool enableCaching = false;
    tuva::vector_t<RestArrayParameter> arrayParameters;
};

using RestHeaders = tuva::vector_t<network_services::HttpHeader<tuva::string8_t>>;

struct RestResponse {
    std::uint16_t status = 0;
    RestHeaders headers;
    tuva::string8_t body;
};

struct IRestResponseCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3ABE6A55};
    virtual tuva::result_t OnResponse(tuva::result_t result,
                                      const RestResponse& response) = 0;  // `result` is 0 for any HTTP status
};

struct IRestClientAsync : tuva::IObject {
    // If it succeeds, the callback is called exactly once, on one of the client's threads, even if the
    // request is canceled, takes more than 30 seconds, or returns more than 4 MB.
    virtual tuva::result_t GetAsync(const RestRequest& request, IRestResponseCallback* callback,
                                    tuva::InterfacePtr<IOperationController>& controller) = 0;
};

// Also implemented by the ITolkClient. Works in every status.
struct IRestClientFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCFEA66BB};
    virtual tuva::result_t CreateRestClient(tuva::InterfacePtr<IRestClientAsync>& client) = 0;
};

}  // namespace tolk
