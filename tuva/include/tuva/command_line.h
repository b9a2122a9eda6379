// Builds command lines.
#pragma once

#include <vector>

#include "tuva/string.h"

namespace tuva {

// Quotes arguments where needed, so that programs receive them unchanged, and no argument can add another.
// Throws InvalidArgumentException if a character can't be quoted.
string16_t BuildCommandLine(std::u16string_view program,
                            const std::vector<std::u16string_view>& arguments = {});

// Returns one quoted argument, for command lines with otherwise fixed text. Throws like BuildCommandLine.
string16_t QuoteArgument(std::u16string_view argument);

}  // namespace tuva
