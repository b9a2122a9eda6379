#pragma once

namespace host::ipm {

// The cabinet with the pages and pictures that the product is shipped with.
void InstallDefaultContent();

}  // namespace host::ipm
