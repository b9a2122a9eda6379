// Upgrade codes, by which Windows Installer identifies all versions of a product.
#pragma once

#include <algorithm>

#include "bl/partner/product_detector.h"

namespace vx_product {

// Returns the code in braces, or an empty text for products that can't be looked up in Windows Installer.
inline std::u16string UpgradeCodeOf(id product) {
    if (product != id::Hux && product != id::Vesp && product != id::Velto && product != id::Marlo) return {};
    // The registry reverses the digits of each of a GUID's three numbers and eight bytes.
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
