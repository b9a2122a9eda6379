// Reads the key in a Wi-Fi profile. Neither key nor profile is ever traced, or left in freed memory.
#pragma once

#include "tuva/sensitive.h"
#include "tuva/trace.h"

namespace bl::wifi {

// Returns 0x8000004C if the profile has no key.
tuva::result_t GetPasswordFromXML(tuva::ITracer* tracer, std::u16string_view profileXml,
                                  tuva::sensitive_string16_t& password);

// Requires one line of 8 to 128 UTF-16 units, with a digit and an ASCII letter of each case.
bool IsStrongPassword(std::u16string_view password);

}  // namespace bl::wifi
