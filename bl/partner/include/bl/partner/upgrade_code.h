// The name by which Windows Installer knows all versions of a product.
#pragma once

#include <algorithm>

#include "bl/partner/product_detector.h"

namespace vx_product {

// In braces; empty for a product that isn't looked for there.
inline std::u16string UpgradeCodeOf(id product) {
    if (product != id::Hux && product != id::Vesp && product != id::Velto && product != id::Marlo) return {};
    // In the registry the three numbers and the eight bytes of a GUID are each written backwards.
    std::u16string code(kProducts[static_cast<std::size_t>(product)].upgradeCode);
    auto part = code.begin();
    for (const int digits : {8, 4, 4, 2, 2, 2, 2, 2, 2, 2, 2}) {
        std::reverse(part, part + digits);
        part += digits;
    }
    for (const int border : {20, 16, 12, 8}) code.insert(border, u"-");
    return u"{" + code + u"}";
}

}  // namespace vx_product
