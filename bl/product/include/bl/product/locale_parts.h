// A locale taken apart: "sr-Latn-RS-variant".
#pragma once

#include "tuva/service_locator.h"

namespace product_platform {

struct LocaleParts {
    LocaleParts() = default;
    // A text of another form is the language as a whole. Throws for an empty one.
    explicit LocaleParts(std::string_view locale);
    // Of the product. Throws when that can't be read.
    explicit LocaleParts(tuva::IServiceLocator* locator);

    tuva::string8_t language;  // two small letters
    tuva::string8_t script;    // a capital and three small letters
    tuva::string8_t region;    // two capitals or three digits
    tuva::string8_t variant;   // small letters and digits; only after a region
};

}  // namespace product_platform
