// URLs of the vendor's servers, by name.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

struct IUrlEnvironment : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x460B00B5};
    // `placeholder` is "%Name%". Returns 0x8000004C for unknown names.
    virtual tuva::result_t ExpandUrl(std::u16string_view placeholder, tuva::string16_t& url) = 0;
};
