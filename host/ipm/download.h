#pragma once

#include <functional>

#include "tuva/host/http.h"
#include "tuva/service_locator.h"

namespace host::ipm {

// Downloads up to 16 MB over HTTPS. Redirects fail, because they might lead to plain HTTP. Unless this
// function throws, it calls `done` once, on a thread of the HTTP client.
using DownloadDone = std::function<void(tuva::result_t result, tuva::string8_t body)>;
tuva::InterfacePtr<network_services::IHttpRequestController> StartDownload(tuva::IServiceLocator& locator,
                                                                           std::u16string_view url,
                                                                           DownloadDone done);

}  // namespace host::ipm
