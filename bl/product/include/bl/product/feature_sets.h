#pragma once

#include <cstdint>
#include <string_view>

namespace product_platform {

// Returns the product type whose documents belong to a feature set, or `otherwise`.
std::u16string_view FeatureSetProductType(std::uint32_t featureSet, std::u16string_view otherwise);

}  // namespace product_platform
