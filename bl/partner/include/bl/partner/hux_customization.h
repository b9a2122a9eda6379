// A build of the product may adapt itself to the product that it finds beside it.
#pragma once

#include "bl/partner/base_product.h"

struct IHuxVespCustomization : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0061D1A5};
    // The localization is this product's; the record is empty without a base product.
    virtual tuva::result_t Customize(std::string_view localization, const BaseProductInfo& info) = 0;
};
