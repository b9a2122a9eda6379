// Splits a locale such as "sr-Latn-RS-x1" into its parts.
#pragma once

#include "tuva/service_locator.h"

namespace product_platform {

struct LocaleParts {
    LocaleParts() = default;
    // If `locale` has another form, all of it becomes the language. Throws if it's empty.
    explicit LocaleParts(std::string_view locale);
    // Reads the product's locale. Throws on failure.
    explicit LocaleParts(tuva::IServiceLocator* locator);

    tuva::string8_t language;  // two lowercase letters
    tuva::string8_t script;    // an uppercase and three lowercase letters
    tuva::string8_t region;    // two uppercase letters or three digits
    tuva::string8_t variant;   // lowercase letters and digits; only after a region
};

}  // namespace product_platform
