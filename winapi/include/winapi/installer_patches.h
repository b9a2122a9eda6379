// Windows Installer: packages, and the patches of products. "msi.dll" exports these by ordinal.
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

// Sizes of texts come in with the terminator and go out without; 234 when the buffer is too small.

UINT MsiCloseHandle(MSIHANDLE handle);

// Fields count from 1, and are null at first.
inline constexpr int MSI_NULL_INTEGER = static_cast<int>(0x80000000);
MSIHANDLE MsiCreateRecord(UINT fields);
int MsiRecordGetInteger(MSIHANDLE record, UINT field);
UINT MsiRecordSetInteger(MSIHANDLE record, UINT field, int value);
UINT MsiRecordGetStringW(MSIHANDLE record, UINT field, WCHAR* buffer, DWORD* size);
UINT MsiRecordSetStringW(MSIHANDLE record, UINT field, const WCHAR* value);
// "1: first 2: second "
UINT MsiFormatRecordW(MSIHANDLE installation, MSIHANDLE record, WCHAR* buffer, DWORD* size);
// Why this thread's last package or view didn't open; once. Null when it did.
MSIHANDLE MsiGetLastErrorRecord();

// The mode is a number in a pointer's place. Only this one, which reads a patch, is there.
inline constexpr std::uintptr_t MSIDBOPEN_PATCHFILE = 32;
UINT MsiOpenDatabaseW(const WCHAR* path, const WCHAR* mode, MSIHANDLE* database);

inline constexpr UINT PID_REVNUMBER = 9;  // the one property that a package has; others are empty
UINT MsiGetSummaryInformationW(MSIHANDLE database, const WCHAR* path, UINT updates, MSIHANDLE* summary);
UINT MsiSummaryInfoGetPropertyW(MSIHANDLE summary, UINT property, UINT* type, int* number, FILETIME* time,
                                WCHAR* buffer, DWORD* size);

// "SELECT Sequence FROM MsiPatchSequence WHERE PatchFamily=?", perhaps with " AND ProductCode=?".
UINT MsiDatabaseOpenViewW(MSIHANDLE database, const WCHAR* query, MSIHANDLE* view);
UINT MsiViewExecute(MSIHANDLE view, MSIHANDLE parameters);
UINT MsiViewFetch(MSIHANDLE view, MSIHANDLE* record);  // 259 after the last row

// In the order of their installation; 259 after the last one.
UINT MsiEnumPatchesW(const WCHAR* productCode, DWORD index, WCHAR* patchCode, WCHAR* transforms, DWORD* size);
// "LocalPackage": the installer's copy. 1605 when the patch is not installed.
UINT MsiGetPatchInfoW(const WCHAR* patchCode, const WCHAR* property, WCHAR* buffer, DWORD* size);
// To the installed products that its rows name. With a fault of 1641, 3010 or 3011 it is applied all the
// same.
inline constexpr int INSTALLTYPE_DEFAULT = 0;
UINT MsiApplyPatchW(const WCHAR* package, const WCHAR* installPackage, int type, const WCHAR* commandLine);

// --- The side of the current machine

struct PatchPackage {
    struct Row {
        std::u16string family, productCode, sequence;
    };
    std::u16string revision;  // begins with the patch code
    std::vector<Row> rows;
};
std::string MakePatchPackage(const PatchPackage& package);  // an image file
std::optional<PatchPackage> ReadPatchPackage(std::string_view bytes);

// It is busy while it applies a patch, and while somebody holds the answer of the first.
[[nodiscard]] std::shared_ptr<void> KeepInstallerBusy();
bool IsInstallerBusy();

}  // namespace winapi
