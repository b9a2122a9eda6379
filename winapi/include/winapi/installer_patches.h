// Windows Installer functions for packages and patches, exported by "msi.dll" by ordinal.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "winapi/base.h"
#include "winapi/installer.h"

namespace winapi {

enum class MSIHANDLE : std::uintptr_t {};

inline constexpr UINT ERROR_OPEN_FAILED = 110;
inline constexpr UINT ERROR_BAD_QUERY_SYNTAX = 1615;
inline constexpr UINT ERROR_INSTALL_PACKAGE_INVALID = 1620;
inline constexpr UINT ERROR_FUNCTION_FAILED = 1627;
inline constexpr UINT ERROR_PATCH_PACKAGE_OPEN_FAILED = 1635;
inline constexpr UINT ERROR_PATCH_PACKAGE_INVALID = 1636;
inline constexpr UINT ERROR_SUCCESS_REBOOT_INITIATED = 1641;
inline constexpr UINT ERROR_PATCH_TARGET_NOT_FOUND = 1642;
inline constexpr UINT ERROR_SUCCESS_REBOOT_REQUIRED = 3010;
inline constexpr UINT ERROR_SUCCESS_RESTART_REQUIRED = 3011;

// Text sizes include the terminator only on input. If the buffer is too small, functions return 234.

UINT MsiCloseHandle(MSIHANDLE handle);

// Fields are numbered from 1, and null at first.
inline constexpr int MSI_NULL_INTEGER = static_cast<int>(0x80000000);
MSIHANDLE MsiCreateRecord(UINT fields);
int MsiRecordGetInteger(MSIHANDLE record, UINT field);
UINT MsiRecordSetInteger(MSIHANDLE record, UINT field, int value);
UINT MsiRecordGetStringW(MSIHANDLE record, UINT field, WCHAR* buffer, DWORD* size);
UINT MsiRecordSetStringW(MSIHANDLE record, UINT field, const WCHAR* value);
// Formats a record as "1: first 2: second ".
UINT MsiFormatRecordW(MSIHANDLE installation, MSIHANDLE record, WCHAR* buffer, DWORD* size);
// Returns why this thread's last package or view failed to open, or null. Returns each reason only once.
MSIHANDLE MsiGetLastErrorRecord();

// A number in place of the `mode` pointer. Only this mode, which reads patches, is supported.
inline constexpr std::uintptr_t MSIDBOPEN_PATCHFILE = 32;
UINT MsiOpenDatabaseW(const WCHAR* path, const WCHAR* mode, MSIHANDLE* database);

inline constexpr UINT PID_REVNUMBER = 9;  // the only property that packages have; others are empty
UINT MsiGetSummaryInformationW(MSIHANDLE database, const WCHAR* path, UINT updates, MSIHANDLE* summary);
UINT MsiSummaryInfoGetPropertyW(MSIHANDLE summary, UINT property, UINT* type, int* number, FILETIME* time,
                                WCHAR* buffer, DWORD* size);

// Supports only "SELECT Sequence FROM MsiPatchSequence WHERE PatchFamily=?", perhaps followed by
// " AND ProductCode=?".
UINT MsiDatabaseOpenViewW(MSIHANDLE database, const WCHAR* query, MSIHANDLE* view);
UINT MsiViewExecute(MSIHANDLE view, MSIHANDLE parameters);
UINT MsiViewFetch(MSIHANDLE view, MSIHANDLE* record);  // returns 259 after the last row

// Lists patches in the order of installation. Returns 259 after the last one.
UINT MsiEnumPatchesW(const WCHAR* productCode, DWORD index, WCHAR* patchCode, WCHAR* transforms, DWORD* size);
// Supports only "LocalPackage", the installer's copy. Returns 1605 for unknown patches.
UINT MsiGetPatchInfoW(const WCHAR* patchCode, const WCHAR* property, WCHAR* buffer, DWORD* size);
// Applies the patch to the installed products that its rows name, even if a test injects 1641, 3010 or 3011.
inline constexpr int INSTALLTYPE_DEFAULT = 0;
UINT MsiApplyPatchW(const WCHAR* package, const WCHAR* installPackage, int type, const WCHAR* commandLine);

// --- Access for tests and the host

struct PatchPackage {
    struct Row {
        std::u16string family, productCode, sequence;
    };
    std::u16string revision;  // begins with the patch code
    std::vector<Row> rows;
};
std::string MakePatchPackage(const PatchPackage& package);  // returns an image file
std::optional<PatchPackage> ReadPatchPackage(std::string_view bytes);

// The installer is busy while it applies a patch, and while a result of KeepInstallerBusy exists.
[[nodiscard]] std::shared_ptr<void> KeepInstallerBusy();
bool IsInstallerBusy();

}  // namespace winapi
