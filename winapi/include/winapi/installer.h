// Windows Installer functions, exported by "msi.dll". Unless noted, they return the error code.
#pragma once

#include <string>

#include "winapi/types.h"

namespace winapi {

inline constexpr UINT ERROR_INSTALL_FAILURE = 1603;
inline constexpr UINT ERROR_UNKNOWN_PRODUCT = 1605;
inline constexpr UINT ERROR_UNKNOWN_PROPERTY = 1608;

// Codes are GUIDs in braces: 38 characters plus the terminator.
inline constexpr std::size_t kInstallerCodeSize = 39;

// Lists products sorted by code. Returns 259 after the last one.
UINT MsiEnumRelatedProductsW(const WCHAR* upgradeCode, DWORD reserved, DWORD index, WCHAR* productCode);
// Supports "VersionMajor", "VersionMinor", "VersionString" and "InstallLocation". `size` includes the
// terminator only on input. A null buffer only queries the size.
UINT MsiGetProductInfoW(const WCHAR* productCode, const WCHAR* property, WCHAR* buffer, DWORD* size);

inline constexpr int INSTALLUILEVEL_NOCHANGE = 0;
inline constexpr int INSTALLUILEVEL_NONE = 2;
inline constexpr int INSTALLUILEVEL_FULL = 5;
// Returns the previous UI level, or 0 on failure.
int MsiSetInternalUI(int level, void* window);
// Sets the log file for the process's later calls; null ends logging.
UINT MsiEnableLogW(DWORD mode, const WCHAR* file, DWORD attributes);

inline constexpr int INSTALLSTATE_ABSENT = 2;
// INSTALLSTATE_ABSENT removes the product's entry; any other state leaves it installed.
UINT MsiConfigureProductExW(const WCHAR* productCode, int level, int state, const WCHAR* commandLine);

// --- Access for tests and the host. The machine's registry stores the products.

struct InstallerProduct {
    std::u16string productCode;
    std::u16string upgradeCode;
    std::u16string version;  // "21.3.10.391"
    std::u16string installLocation;
};
void AddInstallerProduct(const InstallerProduct& product);  // or updates the entry with that product code
void RemoveInstallerProduct(std::u16string_view productCode);
// Returns the file set by MsiEnableLogW; empty without a log.
std::u16string InstallerLogFile();

}  // namespace winapi
