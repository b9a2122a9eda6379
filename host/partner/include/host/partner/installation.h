// What the installers of the maker's other products do to this machine.
#pragma once

#include <optional>

#include "bl/partner/product_detector.h"
#include "host/process/objects.h"

namespace host::partner {

// Hux, Velto and Marlo get a folder with their libraries and an entry of Windows Installer, and Hux a
// service, which is started. The key that the product watches comes last and goes first; the others have only
// that.
void Install(World& world, vx_product::id product);
void Remove(World& world, vx_product::id product);
bool IsInstalled(vx_product::id product);

// Of those three:
std::u16string FolderOf(vx_product::id product);
// What their library answers: "InstallResult", "Localization", "IsVespAvailable" and "ProductType".
void SetProductValue(vx_product::id product, std::u16string_view name, std::u16string_view value);
std::optional<std::u16string> GetProductValue(vx_product::id product, std::u16string_view name);
void SetProductVersion(vx_product::id product, std::u16string_view version);

}  // namespace host::partner
