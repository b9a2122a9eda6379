// The addresses of the maker's servers that the host knows by name.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

struct IUrlEnvironment : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x460B00B5};
    // Takes "%Name%". 0x8000004C for one that it doesn't know.
    virtual tuva::result_t ExpandUrl(std::u16string_view placeholder, tuva::string16_t& url) = 0;
};
