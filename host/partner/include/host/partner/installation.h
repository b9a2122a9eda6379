// Simulates the installers of the vendor's other products.
#pragma once

#include <optional>

#include "bl/partner/product_detector.h"
#include "host/process/objects.h"

namespace host::partner {

// Hux, Velto, and Marlo get a folder with libraries and an entry in Windows Installer; Hux also gets a
// running service. The key that the product watches is created last, and deleted before the folder. Other
// products have only this key.
void Install(World& world, vx_product::id product);
void Remove(World& world, vx_product::id product);
bool IsInstalled(vx_product::id product);

// Only for Hux, Velto, and Marlo:
std::u16string FolderOf(vx_product::id product);
// Values that their library returns: "InstallResult", "Localization", "IsVespAvailable", and "ProductType".
void SetProductValue(vx_product::id product, std::u16string_view name, std::u16string_view value);
std::optional<std::u16string> GetProductValue(vx_product::id product, std::u16string_view name);
void SetProductVersion(vx_product::id product, std::u16string_view version);

}  // namespace host::partner
