#pragma once

#include "tuva/string.h"

namespace bl::statistics {

// Removes user name, password, query, and fragment. Throws if the URL or its UTF-8 is invalid.
tuva::string16_t ScrubUrl(std::string_view url);

}  // namespace bl::statistics
