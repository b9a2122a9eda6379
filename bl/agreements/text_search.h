// An agreement's text is in <documents>\<products>\<language>\<version>_<id>.txt.
#pragma once

#include "tuva/string.h"
#include "tuva/trace.h"

namespace bl::agreements {

// Returns the folder whose name, split at "-", contains the product type, or else `documents`.
tuva::string16_t FindProductFolder(tuva::ITracer* tracer, std::u16string_view documents,
                                   std::u16string_view productType);

// `version` is empty for agreements that aren't explicit.
tuva::string16_t TextFileName(std::string_view id, std::string_view version);

// Tries "de-AT", then "de". Turns the folder in `path` into the file, or returns 0x8000004C.
tuva::result_t FindLocalizedFile(tuva::ITracer* tracer, std::u16string_view localization,
                                 std::u16string_view fileName, tuva::string16_t& path);

}  // namespace bl::agreements
