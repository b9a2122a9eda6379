#pragma once

namespace host::ipm {

// Installs the cabinet with the pages and pictures that are shipped with the product.
void InstallDefaultContent();

}  // namespace host::ipm
