// What the two halves of Windows Installer share.
#pragma once

#include "winapi/machine/modules.h"

namespace winapi {

bool IsInstallerCode(std::u16string_view text);
// The product's entry in the registry; empty when it is not installed.
std::u16string KeyOfInstalledProduct(std::u16string_view productCode);
// The size comes in with the terminator and goes out without; a null buffer only asks for it.
UINT AnswerText(std::u16string_view text, WCHAR* buffer, DWORD* size);

std::vector<Export> InstallerOrdinals();

}  // namespace winapi
