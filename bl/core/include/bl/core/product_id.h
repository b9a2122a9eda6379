// The vendor's products, and the codes that installations and partners use for them.
#pragma once

#include <cstdint>
#include <string_view>

namespace product_platform {

enum class ProductId : std::uint32_t {
    Undefined = 0,
    Dov = 1,
    Hux = 2,
    Velm = 3,  // also "morsk"
    MarloPc = 4,
    Zozazid = 5,
    Fev = 6,
    Vesp = 7,  // this product
    Vire = 8,  // also "velto"
    Tarq = 9,
    Wend = 10,
    Mirl = 11,
    Norvane4win = 12,
    Trivo = 13,
    Bemra = 14,
    Snid = 15,
};

// Codes are case-sensitive. Unknown ones return Undefined.
ProductId ProductIdFromProductType(std::string_view code);
ProductId ProductIdFromProductType(std::u16string_view code);
// Returns the installed product, from the environment value "ProductType".
ProductId GetCurrentProductId();
// Throws CheckResultFailedException with 0x8000004C for an unknown ID.
std::string_view ProductTypeFromProductId(ProductId id);

}  // namespace product_platform
