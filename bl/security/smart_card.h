// Logs users on with the certificate on a smart card.
#pragma once

#include "tuva/secure.h"
#include "tuva/windows/token.h"

namespace huxwend_common {

// Returns the logon record for Windows. It contains the PIN in plain text.
tuva::SecureBytes BuildCertificateLogonRecord(std::u16string_view readerName,
                                              std::u16string_view containerName, std::u16string_view pin);

// Throws if the logon fails.
tuva::windows::AccessToken LogonSmartCardUser(std::u16string_view readerName,
                                              std::u16string_view containerName, std::u16string_view pin,
                                              tuva::ITracer* tracer);

}  // namespace huxwend_common
