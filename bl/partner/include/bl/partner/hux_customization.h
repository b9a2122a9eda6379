// Lets a build of the product adapt itself to the base product.
#pragma once

#include "bl/partner/base_product.h"

struct IHuxVespCustomization : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0061D1A5};
    // `localization` is this product's. `info` is empty without a base product.
    virtual tuva::result_t Customize(std::string_view localization, const BaseProductInfo& info) = 0;
};
