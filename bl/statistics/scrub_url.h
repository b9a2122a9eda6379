#pragma once

#include "tuva/string.h"

namespace bl::statistics {

// Without user name, password, query and fragment. Throws for what is no URL, or no UTF-8.
tuva::string16_t ScrubUrl(std::string_view url);

}  // namespace bl::statistics
