// What the setup program is, read from its file without running it.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace bl::product_update {

struct IStartupResourcesExtractor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2FE9F3AB};
    // The internal name of the product that it installs.
    virtual tuva::result_t GetStartupString(std::u16string_view path, tuva::string16_t& text) = 0;
    virtual tuva::result_t GetStartupVersion(std::u16string_view path, tuva::string16_t& text) = 0;
};

}  // namespace bl::product_update
