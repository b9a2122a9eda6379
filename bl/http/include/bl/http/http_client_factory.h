// Clients of the host's HTTP stack. Both functions throw.
#pragma once

#include "tuva/host/http.h"
#include "tuva/service_locator.h"

namespace product_platform::HttpClientFactory {

inline constexpr std::uint32_t kUsualMode = 2;

// As the host makes it.
tuva::InterfacePtr<network_services::IHttpClient> GetHttpClient(tuva::IServiceLocator& locator,
                                                                tuva::ClassId clsid);
// It trusts a server only after the product's own check: the reputation network's verdict, and where that is
// not certain the machine's store.
tuva::InterfacePtr<network_services::IHttpClient> CreateHttpClient(tuva::IServiceLocator& locator,
                                                                   tuva::ClassId clsid,
                                                                   std::uint32_t mode = kUsualMode);

}  // namespace product_platform::HttpClientFactory
