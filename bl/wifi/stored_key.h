// The key in a Wi-Fi profile. Neither of them is ever traced, or left in freed memory.
#pragma once

#include "tuva/sensitive.h"
#include "tuva/trace.h"

namespace bl::wifi {

// 0x8000004C when the profile has none.
tuva::result_t GetPasswordFromXML(tuva::ITracer* tracer, std::u16string_view profileXml,
                                  tuva::sensitive_string16_t& password);

// One line of 8 to 128 units, with a digit and an ASCII letter of each case.
bool IsStrongPassword(std::u16string_view password);

}  // namespace bl::wifi
