#pragma once

#include "tuva/host/http.h"
#include "tuva/trace.h"

namespace bl::http {

// Whether the machine's certificate store trusts the chain for the URL's host. Throws for a malformed URL,
// and when the first record is missing or no certificate.
bool IsCertificateTrustedByWindowsStorage(tuva::ITracer* tracer, std::u16string_view url,
                                          const network_services::CertificateChain& chain);

}  // namespace bl::http
