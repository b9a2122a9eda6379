// The text of an agreement lies in <documents>\<products>\<language>\<version>_<id>.txt.
#pragma once

#include "tuva/string.h"
#include "tuva/trace.h"

namespace bl::agreements {

// The folder whose name, split at "-", has the product type as a part; without one the documents' own.
tuva::string16_t FindProductFolder(tuva::ITracer* tracer, std::u16string_view documents,
                                   std::u16string_view productType);

// `version` is empty for an agreement that isn't explicit.
tuva::string16_t TextFileName(std::string_view id, std::string_view version);

// Tries "de-AT", then "de". Turns the folder's path into the file's, or answers 0x8000004C.
tuva::result_t FindLocalizedFile(tuva::ITracer* tracer, std::u16string_view localization,
                                 std::u16string_view fileName, tuva::string16_t& path);

}  // namespace bl::agreements
