// The product's language.
#pragma once

#include "tuva/vector.h"

struct IProductLocale : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB89061A1};
    virtual tuva::string16_t GetString(const char* key) = 0;            // in the current language
    virtual tuva::string8_t GetLocale() = 0;                            // empty when none is set
    virtual tuva::vector_t<tuva::string8_t> GetLocalizationList() = 0;  // the installed ones
};
