// The hotfixes that are in force: replaced binaries that the product has started on.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

struct IProductHotfix : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x37741CCA};
    virtual tuva::result_t GetFullHotfixName(tuva::string16_t& names) = 0;  // "a.b", oldest first
    virtual tuva::result_t GetLastHotfixName(tuva::string16_t& name) = 0;   // empty: none
};

}  // namespace product_platform
