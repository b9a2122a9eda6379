// Functions that installer.cpp and installer_patches.cpp share.
#pragma once

#include "winapi/machine/modules.h"

namespace winapi {

bool IsInstallerCode(std::u16string_view text);
// Returns the product's registry key; empty if it isn't installed.
std::u16string KeyOfInstalledProduct(std::u16string_view productCode);
// `size` includes the terminator only on input. A null buffer only queries the size.
UINT AnswerText(std::u16string_view text, WCHAR* buffer, DWORD* size);

std::vector<Export> InstallerOrdinals();

}  // namespace winapi
