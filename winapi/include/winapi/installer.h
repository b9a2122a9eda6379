// Windows Installer: the exports of "msi.dll". The functions answer the error.
#pragma once

#include <string>

#include "winapi/types.h"

namespace winapi {

inline constexpr UINT ERROR_INSTALL_FAILURE = 1603;
inline constexpr UINT ERROR_UNKNOWN_PRODUCT = 1605;
inline constexpr UINT ERROR_UNKNOWN_PROPERTY = 1608;

// Codes are GUIDs in braces: 38 characters and the terminator.
inline constexpr std::size_t kInstallerCodeSize = 39;

// In the order of their codes; 259 after the last one.
UINT MsiEnumRelatedProductsW(const WCHAR* upgradeCode, DWORD reserved, DWORD index, WCHAR* productCode);
// "VersionMajor", "VersionMinor", "VersionString" or "InstallLocation". The size comes in with the
// terminator and goes out without; a null buffer only asks for it.
UINT MsiGetProductInfoW(const WCHAR* productCode, const WCHAR* property, WCHAR* buffer, DWORD* size);

inline constexpr int INSTALLUILEVEL_NOCHANGE = 0;
inline constexpr int INSTALLUILEVEL_NONE = 2;
inline constexpr int INSTALLUILEVEL_FULL = 5;
// Answers the level before, or 0 for a failure.
int MsiSetInternalUI(int level, void* window);
// Names the log of the process's later calls; null ends it.
UINT MsiEnableLogW(DWORD mode, const WCHAR* file, DWORD attributes);

inline constexpr int INSTALLSTATE_ABSENT = 2;
// INSTALLSTATE_ABSENT removes the product's entry; any other state leaves it installed.
UINT MsiConfigureProductExW(const WCHAR* productCode, int level, int state, const WCHAR* commandLine);

// --- The side of the current machine, which keeps the entries in its registry

struct InstallerProduct {
    std::u16string productCode;
    std::u16string upgradeCode;
    std::u16string version;  // "21.3.10.391"
    std::u16string installLocation;
};
void AddInstallerProduct(const InstallerProduct& product);  // or changes the one of that code
void RemoveInstallerProduct(std::u16string_view productCode);
// What MsiEnableLogW has named; empty without a log.
std::u16string InstallerLogFile();

}  // namespace winapi
