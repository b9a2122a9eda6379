// Names that look alike on no two computers.
#pragma once

#include "tuva/string.h"

namespace tuva {

// Hexadecimal text that depends on the computer's name and the salt; without a salt on the running program.
// Stable on one computer, so that programs that agree on name and salt find each other's objects.
string16_t ScrambleName(std::u16string_view name, std::u16string_view salt);

}  // namespace tuva
