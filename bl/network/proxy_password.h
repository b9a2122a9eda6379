// Encrypts and decrypts the password in the stored proxy settings. Failures are traced.
#pragma once

#include "tuva/sensitive.h"
#include "tuva/service_locator.h"

namespace bl::network {

// Throws on failure.
tuva::string16_t EncryptPassword(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                 std::u16string_view password);
// Returns `std::nullopt` if decryption fails.
std::optional<tuva::sensitive_string16_t> DecryptPassword(tuva::IServiceLocator& locator,
                                                          tuva::ITracer* tracer, std::u16string_view stored);

}  // namespace bl::network
