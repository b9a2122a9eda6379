#pragma once

#include "tuva/host/http.h"
#include "tuva/trace.h"

namespace bl::http {

// Returns whether the machine's certificate store trusts the chain for the URL's host. Throws if the URL is
// malformed, or the first record is missing or not a certificate.
bool IsCertificateTrustedByWindowsStorage(tuva::ITracer* tracer, std::u16string_view url,
                                          const network_services::CertificateChain& chain);

}  // namespace bl::http
