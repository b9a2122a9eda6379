// The password of the proxy settings, which is stored encrypted. Failures are traced.
#pragma once

#include "tuva/sensitive.h"
#include "tuva/service_locator.h"

namespace bl::network {

// Throws.
tuva::string16_t EncryptPassword(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                 std::u16string_view password);
// Empty when this machine can't.
std::optional<tuva::sensitive_string16_t> DecryptPassword(tuva::IServiceLocator& locator,
                                                          tuva::ITracer* tracer, std::u16string_view stored);

}  // namespace bl::network
