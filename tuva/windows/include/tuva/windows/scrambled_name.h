// Creates names that depend on the computer.
#pragma once

#include "tuva/string.h"

namespace tuva {

// Returns hexadecimal text that also depends on the computer's name and the salt, or on the running program
// if the salt is empty. Programs on one computer find each other's objects if they use the same name and the
// same nonempty salt.
string16_t ScrambleName(std::u16string_view name, std::u16string_view salt);

}  // namespace tuva
