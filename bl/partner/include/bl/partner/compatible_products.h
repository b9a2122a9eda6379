// The vendor's products that are compatible with this one.
#pragma once

#include "bl/core/product_id.h"
#include "bl/partner/product_detector.h"
#include "tuva/vector.h"

namespace product_platform {

inline constexpr tuva::ClassId kCompatibleBaseProductControllerClass{0x2A371E5C};

struct SupportedProduct {
    vx_product::id productId{};
    ProductId productKind{};
};

struct ICompatibleProductsConfiguration : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x991ABF5B};
    // IDs from earlier lists stay supported, but not their kinds.
    virtual tuva::result_t SetSupportedProducts(const tuva::vector_t<SupportedProduct>& list) = 0;
    virtual tuva::result_t SetMinimalVersion(std::uint16_t major) = 0;
};

}  // namespace product_platform
