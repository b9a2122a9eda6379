// Logging on with the certificate on a smart card.
#pragma once

#include "tuva/secure.h"
#include "tuva/windows/token.h"

namespace huxwend_common {

// What the security authority is given. It holds the PIN in the clear.
tuva::SecureBytes BuildCertificateLogonRecord(std::u16string_view readerName,
                                              std::u16string_view containerName, std::u16string_view pin);

// Throws when the logon fails.
tuva::windows::AccessToken LogonSmartCardUser(std::u16string_view readerName,
                                              std::u16string_view containerName, std::u16string_view pin,
                                              tuva::ITracer* tracer);

}  // namespace huxwend_common
