#pragma once

#include <cstdint>
#include <string_view>

namespace product_platform {

// The product type whose documents belong to a feature set, `otherwise` for an unknown one.
std::u16string_view FeatureSetProductType(std::uint32_t featureSet, std::u16string_view otherwise);

}  // namespace product_platform
