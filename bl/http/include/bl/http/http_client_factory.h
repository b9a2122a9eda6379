// Creates clients of the host's HTTP stack. Both functions throw on failure.
#pragma once

#include "tuva/host/http.h"
#include "tuva/service_locator.h"

namespace product_platform::HttpClientFactory {

inline constexpr std::uint32_t kUsualMode = 2;

// Uses the host's own certificate check.
tuva::InterfacePtr<network_services::IHttpClient> GetHttpClient(tuva::IServiceLocator& locator,
                                                                tuva::ClassId clsid);
// Uses the product's check: the reputation network decides or, if it isn't certain, the machine's certificate
// store.
tuva::InterfacePtr<network_services::IHttpClient> CreateHttpClient(tuva::IServiceLocator& locator,
                                                                   tuva::ClassId clsid,
                                                                   std::uint32_t mode = kUsualMode);

}  // namespace product_platform::HttpClientFactory
