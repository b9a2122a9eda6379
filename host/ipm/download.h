#pragma once

#include <functional>

#include "tuva/host/http.h"
#include "tuva/service_locator.h"

namespace host::ipm {

// One GET over https, of at most 16 MB. Redirections fail: one of their steps might be plain http.
// `done` is called once, on a thread of the HTTP client, unless this throws.
using DownloadDone = std::function<void(tuva::result_t result, tuva::string8_t body)>;
tuva::InterfacePtr<network_services::IHttpRequestController> StartDownload(tuva::IServiceLocator& locator,
                                                                           std::u16string_view url,
                                                                           DownloadDone done);

}  // namespace host::ipm
