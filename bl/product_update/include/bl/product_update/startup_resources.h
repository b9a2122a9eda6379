// Reads the product name and version from a setup program without running it.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace bl::product_update {

struct IStartupResourcesExtractor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2FE9F3AB};
    // Returns the internal name of the product that the setup installs.
    virtual tuva::result_t GetStartupString(std::u16string_view path, tuva::string16_t& text) = 0;
    virtual tuva::result_t GetStartupVersion(std::u16string_view path, tuva::string16_t& text) = 0;
};

}  // namespace bl::product_update
