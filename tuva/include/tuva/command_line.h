// Putting command lines together.
#pragma once

#include <vector>

#include "tuva/string.h"

namespace tuva {

// Quotes where needed, so that the program reads each argument as it stands: no text can end its argument and
// begin another. Throws InvalidArgumentException for a program or argument that can't be written.
string16_t BuildCommandLine(std::u16string_view program,
                            const std::vector<std::u16string_view>& arguments = {});

// One argument between quotation marks, for a command line whose text is fixed. Throws as well.
string16_t QuoteArgument(std::u16string_view argument);

}  // namespace tuva
